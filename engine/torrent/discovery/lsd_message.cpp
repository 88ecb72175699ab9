#include "engine/torrent/discovery/lsd_message.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::engine {
namespace {

constexpr std::string_view request_line = "BT-SEARCH * HTTP/1.1";

}  // namespace

std::optional<LsdMessage> LsdMessage::parse(std::string_view datagram) {
    if (trim(take_line(datagram)) != request_line) return std::nullopt;
    LsdMessage message;
    for (auto line = trim(take_line(datagram)); !line.empty(); line = trim(take_line(datagram))) {
        const std::size_t colon = line.find(':');
        if (colon == std::string_view::npos) return std::nullopt;
        const std::string name = ascii_lower(line.substr(0, colon));
        const std::string_view value = trim(line.substr(colon + 1));
        if (name == "port") {
            message.port = parse_number<std::uint16_t>(value).value_or(0);
        } else if (name == "cookie") {
            message.cookie = value;
        } else if (name == "infohash") {
            if (const auto hash = Id160::from_hex(value)) message.info_hashes.push_back(*hash);
        }
    }
    if (message.port == 0 || message.info_hashes.empty()) return std::nullopt;
    return message;
}

std::string LsdMessage::encode(const Endpoint& group) const {
    std::string text = fmt::format("{}\r\nHost: {}\r\nPort: {}\r\n", request_line,
                                   Endpoint{group.address, group.port}.text(), port);
    for (const Id160& hash : info_hashes) text += fmt::format("Infohash: {}\r\n", hash.hex());
    if (!cookie.empty()) text += fmt::format("cookie: {}\r\n", cookie);
    return text + "\r\n\r\n";
}

}  // namespace qv::engine
