// Single requests to the REST API (version 1) of OpenSubtitles.
//
// The API key and a session's token go to the service's base host, or to the one below its domain that a
// sign-in named, and follow no redirect to another. No error text holds either.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "src/catalog/service_client.h"

namespace qv::catalog {

struct SubtitleSession {
    std::string token;
    std::string host;  // for this session's requests; "" is the base host
    std::string username;
};

struct ApiCall {
    std::string method = "GET";
    std::string path;  // "/subtitles"
    QueryPairs query;
    Json body;  // null: none
    // Optional, and may block: asked right before each sending. Its failure is the request's, and nothing is
    // sent.
    std::function<Result<>()> may_be_sent;
};

struct ApiAnswer {
    int status = 0;
    Json body;  // null when a refusal has no JSON

    // Used-up downloads come as 406, and as a 401 that says so.
    bool is_out_of_quota() const;
    // The body of a success; else "quota", "bad_api_key", "too_many", or "http_500" and its like.
    Result<Json> value() &&;
};

// Any thread; outlives its tasks.
class SubtitleApi {
public:
    SubtitleApi(const home::Services& services, const std::filesystem::path& data_folder);

    // The text of "opensubtitles.key" in the data folder, else the build's own key; else "no_api_key".
    net::Task<Result<std::string>> api_key() const;

    // Sends it once, and returns the answer whatever its status. Fails as api_key and ServiceClient do, or
    // with "bad_answer" or "too_large".
    net::Task<Result<ApiAnswer>> send(ApiCall call, std::optional<SubtitleSession> session) const;

    // The host in a sign-in's "base_url" when it lies below the service's domain, else "".
    std::string trusted_host(std::string_view base_url) const;

private:
    Result<net::HttpRequest> make_request(const ApiCall& call, const std::optional<SubtitleSession>& session,
                                          const std::string& key) const;

    std::string base_;
    std::string domain_;
    std::string built_in_key_;
    std::filesystem::path key_file_;
    ServiceClient get_client_;
    ServiceClient post_client_;  // for every other method: follows no redirect
};

// "Quorvane v2.0.0", the form that the service asks for.
std::string subtitles_user_agent();

}  // namespace qv::catalog
