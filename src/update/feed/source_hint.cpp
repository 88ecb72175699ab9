#include "src/update/feed/source_hint.h"

#include <fmt/core.h>

#include <chrono>
#include <string>
#include <utility>

#include "base/json.h"
#include "src/update/feed/web_requests.h"

namespace qv::update {

namespace {

constexpr std::chrono::milliseconds hint_timeout{2500};
constexpr std::uint64_t max_hint_bytes = 1024;

std::string hint_text(std::optional<UpdateHost> hint) {
    if (!hint) return "None";
    return *hint == UpdateHost::github ? "Some(GitHub)" : "Some(Bucket)";
}

}  // namespace

std::optional<UpdateHost> parse_source_hint(std::string_view answer) {
    const auto json = parse_json(answer);
    const Json* first = json ? json->find("first") : nullptr;
    if (!first || !first->is_text()) return std::nullopt;
    if (first->text() == "github") return UpdateHost::github;
    if (first->text() == "bucket") return UpdateHost::bucket;
    return std::nullopt;
}

std::optional<UpdateHost> ask_source_hint(const home::Services& services,
                                          const std::function<void(std::string_view)>& log) {
    if (services.site_origin.empty()) return std::nullopt;
    const std::string url = services.site_origin + "/api/update-source";
    auto settings = update_client_settings(services);
    settings.user_agent = update_user_agent();
    const auto answer = fetch_small_file(std::move(settings), url, max_hint_bytes, hint_timeout);
    const auto hint = answer ? parse_source_hint(*answer) : std::nullopt;
    log(fmt::format("hint {}: {}", url, answer ? hint_text(hint) : answer.error().message()));
    return hint;
}

}  // namespace qv::update
