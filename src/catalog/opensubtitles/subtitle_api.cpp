#include "src/catalog/opensubtitles/subtitle_api.h"

#include <fmt/core.h>

#include "base/json_members.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/home/installed_version.h"

namespace qv::catalog {

namespace {

constexpr std::uint64_t max_answer_size = std::uint64_t{4} << 20;
constexpr std::uint64_t max_key_file_size = 4096;
constexpr int max_get_redirects = 3;

net::HttpClientSettings api_settings(const home::Services& services, int max_redirects) {
    auto settings = default_client_settings(services, std::chrono::seconds(15));
    settings.user_agent = subtitles_user_agent();
    settings.max_redirects = max_redirects;
    settings.judge_redirect = [](const Url& next, std::span<const Url> earlier) {
        return next.same_origin(earlier.front()) ? net::RedirectStep::follow : net::RedirectStep::refuse;
    };
    return settings;
}

Result<std::string> read_api_key(const std::filesystem::path& file, const std::string& built_in) {
    const std::string text = platform::read_file(file, max_key_file_size).value_or("");
    std::string_view own = text;
    take_prefix(own, byte_order_mark);
    own = trim(own);
    if (own.empty() && built_in.empty()) return fail("no_api_key");
    return own.empty() ? built_in : std::string(own);
}

}  // namespace

std::string subtitles_user_agent() { return fmt::format("Quorvane v{}", home::program_version()); }

bool ApiAnswer::is_out_of_quota() const {
    return status == 406 || (status == 401 && integer_member(body, "remaining").value_or(1) <= 0);
}

Result<Json> ApiAnswer::value() && {
    if (is_success(status)) return std::move(body);
    if (is_out_of_quota()) return fail("quota");
    if (status == 403) return fail("bad_api_key");
    if (status == 429) return fail("too_many");
    return fail_status(status);
}

SubtitleApi::SubtitleApi(const home::Services& services, const std::filesystem::path& data_folder)
    : base_(services.subtitles_base),
      domain_(services.subtitles_domain),
      built_in_key_(services.subtitles_api_key),
      key_file_(data_folder / "opensubtitles.key"),
      get_client_(api_settings(services, max_get_redirects)),
      post_client_(api_settings(services, 0)) {}

net::Task<Result<std::string>> SubtitleApi::api_key() const {
    return net::on_pool(read_api_key, key_file_, built_in_key_);
}

net::Task<Result<ApiAnswer>> SubtitleApi::send(ApiCall call, std::optional<SubtitleSession> session) const {
    QV_CO_TRY(const std::string key, co_await api_key());
    QV_CO_TRY(auto request, make_request(call, session, key));
    if (call.may_be_sent) QV_CO_TRY(co_await net::on_pool(call.may_be_sent));
    const ServiceClient& client = call.method == "GET" ? get_client_ : post_client_;
    QV_CO_TRY(auto response, co_await client.send(std::move(request)));

    ApiAnswer answer{.status = response.status};
    auto body = co_await read_json_body(std::move(response));
    if (body) answer.body = std::exchange(*body, Json());
    if (answer.body.is_object() || !is_success(answer.status)) co_return answer;
    if (body || body.error().text() == net::http_undecodable) co_return fail("bad_answer");
    if (body.error().kind() == ErrorKind::too_large) co_return fail("too_large");
    co_return fail(body.error());
}

std::string SubtitleApi::trusted_host(std::string_view base_url) const {
    const auto url = Url::parse(fmt::format("{}{}", base_url.contains("://") ? "" : "https://", base_url));
    const bool trusted =
        url && url->scheme() == "https" && !domain_.empty() && url->host().ends_with("." + domain_);
    return trusted ? std::string(url->host()) : "";
}

Result<net::HttpRequest> SubtitleApi::make_request(const ApiCall& call,
                                                   const std::optional<SubtitleSession>& session,
                                                   const std::string& key) const {
    constexpr std::string_view https = "https://";
    if (!base_.starts_with(https)) return fail("this build has no subtitle service");
    std::string base = base_;
    // Judged again: the session may have come from the credential store.
    if (const std::string host = session ? trusted_host(session->host) : ""; !host.empty()) {
        base.replace(https.size(), base.find_first_of(":/", https.size()) - https.size(), host);
    }
    QV_TRY(Url url, url_with_query(base + call.path, call.query));

    net::HttpRequest request(std::move(url));
    request.method = call.method;
    request.body_limit = max_answer_size;
    request.headers = {{"Api-Key", key}, {"Accept", "application/json"}};
    if (session) request.headers.add("Authorization", "Bearer " + session->token);
    if (!call.body.is_null()) {
        request.headers.add("Content-Type", "application/json");
        request.body = write_json(call.body);
    }
    return request;
}

}  // namespace qv::catalog
