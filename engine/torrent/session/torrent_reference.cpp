#include "engine/torrent/session/torrent_reference.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/digest.h"
#include "base/numbers.h"
#include "base/text.h"

namespace qv::engine {
namespace {

Result<TorrentIdOrInfoHash> parse_info_hash(std::string_view text) {
    if (const auto hash = Id160::from_hex(text)) return *hash;
    const auto position = std::ranges::find(text, -1, hex_digit) - text.begin();
    return fail(
        fmt::format("invalid character {} at position {}", qv::quoted(text.substr(position, 1)), position),
        ErrorKind::invalid_input);
}

}  // namespace

Result<TorrentIdOrInfoHash> parse_torrent_id_or_hash(std::string_view text) {
    if (text.size() == 2 * Id160::byte_count) return parse_info_hash(text);
    if (const auto id = parse_number<std::size_t>(text)) return *id;

    if (text.empty()) return fail("cannot parse integer from empty string", ErrorKind::invalid_input);
    if (text.starts_with('+')) text.remove_prefix(1);
    const bool only_digits = !text.empty() && std::ranges::all_of(text, is_ascii_digit);
    return fail(only_digits ? "number too large to fit in target type" : "invalid digit found in string",
                ErrorKind::invalid_input);
}

std::string torrent_reference_text(const TorrentIdOrInfoHash& reference) {
    if (const auto* hash = std::get_if<Id160>(&reference)) return hash->hex();
    return std::to_string(std::get<std::size_t>(reference));
}

}  // namespace qv::engine
