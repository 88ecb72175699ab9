#include "src/plugins/index/github.h"

#include <fmt/core.h>

#include "base/json_record.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "src/plugins/package/package.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_owner_bytes = 39;
constexpr std::size_t max_name_bytes = 100;
constexpr std::uint64_t max_answer_bytes = 8 * 1024 * 1024;
constexpr int releases_per_page = 20;

struct Asset {
    std::string name;
    std::uint64_t size = 0;
    std::string address;
    std::optional<std::string> digest;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Asset::name>("name"),
        json_field<&Asset::size>("size"),
        json_field<&Asset::address>("browser_download_url"),
        json_field<&Asset::digest>("digest", json_may_miss),
    };
};

struct Release {
    bool draft = false;
    bool prerelease = false;
    std::vector<Asset> assets;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Release::draft>("draft", json_may_miss),
        json_field<&Release::prerelease>("prerelease", json_may_miss),
        json_field<&Release::assets>("assets", json_may_miss),
    };
};

bool is_repository(std::string_view text) {
    const std::size_t slash = text.find('/');
    if (slash == std::string_view::npos) return false;
    const std::string_view owner = text.substr(0, slash);
    const std::string_view name = text.substr(slash + 1);
    return !owner.empty() && owner.size() <= max_owner_bytes && is_ascii_name(owner, "-") &&
           !is_one_of(name, "", ".", "..") && name.size() <= max_name_bytes && is_ascii_name(name, ".-_");
}

FetchResult<> check_github_api_url(const std::string& api_host, const Url& url) {
    if (url.origin() == "https://" + api_host) return {};
    return fail_fetch(FailureKind::bad_redirect, "GitHub's API leads elsewhere", {{"host", api_host}});
}

std::unexpected<FetchFailure> fail_unreadable(const Error& error, const std::string& api_host) {
    return fail_fetch(FailureKind::unreachable,
                      "GitHub's answer is not one this player reads: " + error.message(),
                      {{"host", api_host}});
}

template <class Answer>
FetchResult<Answer> read_answer(const FetchResult<Bytes>& body, const std::string& api_host) {
    if (!body && body.error().has_status(404)) return Answer();
    if (!body) return fail(body.error());
    auto answer = read_json<Answer>(ByteView(*body).text());
    if (!answer) return fail_unreadable(answer.error(), api_host);
    return *std::move(answer);
}

// "Not found" reads as an empty answer.
template <class Answer>
net::Task<FetchResult<Answer>> github_get_json(std::shared_ptr<Fetcher> fetcher, std::string path) {
    const std::string& host = fetcher->services().github_api_host;
    QV_CO_TRY(const Url url, parse_download_address(fmt::format("https://{}/{}", host, path)));
    const AddressCheck check = std::bind_front(check_github_api_url, host);
    auto body = co_await fetcher->fetch_with_deadline(url, check, max_answer_bytes);
    // Megabytes of JSON would hold up a thread that also carries films.
    auto answer = co_await net::on_pool(read_answer<Answer>, std::move(body), host);
    if (!answer) co_return fail_unreadable(answer.error(), host);
    co_return *std::move(answer);
}

FetchResult<std::optional<ReleaseFile>> pick_release_package(const Release& release,
                                                             const std::string& repository) {
    const Asset* package = nullptr;
    for (const Asset& asset : release.assets) {
        if (!ends_with_ignoring_ascii_case(asset.name, package_extension)) continue;
        if (package != nullptr) {
            return fail_fetch(FailureKind::many_packages,
                              fmt::format("a release of {} has several plugins", repository),
                              {{"repository", repository}});
        }
        package = &asset;
    }
    if (package == nullptr) return std::nullopt;
    const auto digest = parse_sha256_digest(package->digest.value_or(""));
    if (package->digest && !digest) {
        return fail_fetch(FailureKind::no_hash,
                          fmt::format("a release of {} has a digest this player does not read", repository));
    }
    return ReleaseFile{package->address, package->size, digest};
}

FetchResult<ReleaseFile> pick_from_list(const std::vector<Release>& releases, const std::string& repository) {
    for (const bool prerelease : {false, true}) {
        for (const Release& release : releases) {
            if (release.draft || release.prerelease != prerelease) continue;
            QV_TRY(auto file, pick_release_package(release, repository));
            if (file) return *std::move(file);
        }
    }
    return fail_fetch(FailureKind::no_release, fmt::format("{} has no release with a plugin", repository),
                      {{"repository", repository}});
}

}  // namespace

net::Task<FetchResult<ReleaseFile>> lookup_github_release(std::shared_ptr<Fetcher> fetcher,
                                                          std::string repository) {
    if (!is_repository(repository)) co_return fail_fetch(FailureKind::bad_address, "not a GitHub repository");

    const std::string latest_path = fmt::format("repos/{}/releases/latest", repository);
    QV_CO_TRY(const Release latest, co_await github_get_json<Release>(fetcher, latest_path));
    if (!latest.draft && !latest.prerelease) {
        QV_CO_TRY(auto file, pick_release_package(latest, repository));
        if (file) co_return *std::move(file);
    }

    const std::string list_path = fmt::format("repos/{}/releases?per_page={}", repository, releases_per_page);
    QV_CO_TRY(const auto releases, co_await github_get_json<std::vector<Release>>(fetcher, list_path));
    co_return pick_from_list(releases, repository);
}

FetchResult<> check_github_file_url(const home::Services& services, const Url& url) {
    const std::string origin = url.origin().value_or("");
    if (origin == "https://" + services.github_web_host ||
        origin.ends_with("." + services.github_content_domain)) {
        return {};
    }
    return fail_fetch(FailureKind::bad_redirect,
                      fmt::format("a release's file leads to {}, which is not GitHub's", url.host()),
                      {{"host", services.github_web_host}});
}

}  // namespace qv::plugins
