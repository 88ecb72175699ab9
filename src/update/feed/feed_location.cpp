#include "src/update/feed/feed_location.h"

#include <fmt/core.h>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/environment.h"

namespace qv::update {

namespace {

// A blank value counts as none.
std::optional<std::string> trimmed_variable(std::string_view name) {
    std::string value(trim(platform::environment_text(name).value_or("")));
    if (value.empty()) return std::nullopt;
    return value;
}

std::optional<std::string> builtin_feed(const home::Services& services) {
    if (services.update_origin.empty()) return std::nullopt;
    return services.update_origin + "/win-x64";
}

}  // namespace

std::optional<std::string> update_feed_url(const home::Services& services, bool installed) {
    if (auto chosen = trimmed_variable("QVUI_UPDATE_FEED")) return chosen;
    return installed ? builtin_feed(services) : std::nullopt;
}

bool is_builtin_update_feed(const home::Services& services, std::string_view location) {
    return builtin_feed(services) == without_trailing_slashes(location);
}

std::string feed_file_url(std::string_view location, std::string_view file_name) {
    return fmt::format("{}/{}", without_trailing_slashes(location), file_name);
}

Result<std::vector<Ed25519Key>> trusted_update_keys(const home::Services& services) {
    std::string built_in;
    for (const std::string& key : services.update_keys) built_in += key + '\n';
    return parse_ed25519_key_lines(trimmed_variable("QVUI_UPDATE_KEY").value_or(built_in));
}

}  // namespace qv::update
