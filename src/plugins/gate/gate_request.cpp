#include "src/plugins/gate/gate_request.h"

#include <cstdint>
#include <utility>

#include "base/digest.h"
#include "base/numbers.h"
#include "base/text.h"

namespace qv::plugins {

std::optional<std::string> read_film_password(std::string_view authorization) {
    constexpr std::string_view scheme = "Basic ";
    constexpr std::string_view user = "film:";
    if (!starts_with_ignoring_ascii_case(authorization, scheme)) return std::nullopt;
    const auto bytes = parse_base64(trim(authorization.substr(scheme.size())));
    if (!bytes || !ByteView(*bytes).text().starts_with(user)) return std::nullopt;
    return std::string(ByteView(*bytes).text().substr(user.size()));
}

std::optional<Url> read_proxy_target(std::string_view method, std::string_view target) {
    std::string address(target);
    if (method == "CONNECT") {
        const std::size_t colon = target.rfind(':');
        if (colon == std::string_view::npos || !parse_number<std::uint16_t>(target.substr(colon + 1)) ||
            target.find_first_of("/\\@?#") != std::string_view::npos) {
            return std::nullopt;
        }
        address = "https://" + address;
    } else if (!starts_with_ignoring_ascii_case(target, "http://")) {
        return std::nullopt;
    }
    const auto url = Url::parse(address);
    if (!url) return std::nullopt;
    return url->without_fragment();
}

std::optional<PictureTarget> read_picture_target(std::string_view target) {
    constexpr std::string_view route = "/p/";
    if (!target.starts_with(route)) return std::nullopt;
    target.remove_prefix(route.size());
    const std::size_t slash = target.find('/');
    if (slash == std::string_view::npos) return std::nullopt;
    return PictureTarget{std::string(target.substr(0, slash)), percent_decode(target.substr(slash + 1))};
}

std::optional<std::string_view> picture_type_of(std::string_view bytes) {
    if (bytes.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (bytes.starts_with("\xff\xd8\xff")) return "image/jpeg";
    if (bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) return "image/gif";
    if (bytes.size() >= 12 && bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return std::nullopt;
}

}  // namespace qv::plugins
