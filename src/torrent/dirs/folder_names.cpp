#include "src/torrent/dirs/folder_names.h"

#include <algorithm>

#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::torrent {
namespace {

constexpr std::size_t hash_digits = 2 * Id160::byte_count;
constexpr std::size_t suffix_size = hash_digits + std::string_view(" []").size();
constexpr std::size_t max_title_characters = 80;
constexpr std::size_t max_title_bytes = 255 - suffix_size;

bool is_forbidden(char c) {
    return static_cast<unsigned char>(c) < ' ' || std::string_view("\"*/:<>?[\\]|").contains(c);
}

bool is_device_name(std::string_view stem) {
    const std::string name = ascii_lower(stem);
    if (name.size() == 4 && is_one_of(name.substr(0, 3), "com", "lpt"))
        return name[3] >= '1' && name[3] <= '9';
    return is_one_of(name, "con", "prn", "aux", "nul");
}

std::string clean_title(std::string_view title) {
    std::string text(first_characters(title, max_title_characters));
    std::ranges::replace_if(text, is_forbidden, ' ');
    text = collapse_white_space(text);
    while (text.ends_with('.')) text.pop_back();
    text = std::string(trim(text));
    const std::size_t stem_end = std::min(text.find('.'), text.size());
    if (is_device_name(text.substr(0, stem_end))) text.insert(stem_end, 1, '_');
    return std::string(trim(first_bytes(text, max_title_bytes)));
}

std::optional<Id160> bracketed_hash(std::string_view name) {
    if (name.size() < suffix_size) return std::nullopt;
    const std::string_view suffix = name.substr(name.size() - suffix_size);
    if (!suffix.starts_with(" [") || !suffix.ends_with(']')) return std::nullopt;
    return Id160::from_hex(suffix.substr(2, hash_digits));
}

}  // namespace

std::string derive_torrent_folder_name(const Id160& info_hash, const std::optional<std::string>& title) {
    const std::string cleaned = clean_title(title.value_or(""));
    return cleaned.empty() ? info_hash.hex() : cleaned + " [" + info_hash.hex() + "]";
}

std::optional<Id160> info_hash_folder_name(std::string_view name) {
    return name.size() == hash_digits ? Id160::from_hex(name) : bracketed_hash(name);
}

std::optional<std::string> title_of_folder_name(std::string_view name) {
    if (!bracketed_hash(name)) return std::nullopt;
    return std::string(name.substr(0, name.size() - suffix_size));
}

}  // namespace qv::torrent
