#include "src/media/indirect_sources.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "src/media/linked_chapters.h"
#include "src/media/media_source.h"
#include "src/media/wrapped_sources.h"

namespace qv::media {
namespace {

// FFmpeg's demuxers that open further files.
constexpr std::string_view list_formats[] = {"concat", "dash", "hls", "imf", "lavfi"};

// Larger files are not opened, so a disk full of films may stay asleep.
constexpr std::uint64_t max_list_bytes = std::uint64_t{16} << 20;

// Of a DASH film.
constexpr std::string_view followed_attributes[] = {"media", "initialization", "sourceURL", "href"};

// Of lists that may lead to links. mpv goes by their beginning, whatever they are called, and looks for it in
// so many bytes.
constexpr std::string_view list_beginnings[] = {"# mpv EDL",  "#EXTM3U",     "[InternetShortcut]",
                                                "[playlist]", "[Reference]", "<"};
constexpr std::uint64_t max_beginning_bytes = 8192;

bool is_local(std::string_view source) { return path_of_source(source).has_value(); }

// Empty for what is no file: opening and closing a pipe would end its writer before mpv has read anything.
std::string beginning_of(const std::filesystem::path& file, std::size_t max_bytes) {
    const auto info = platform::file_info(file);
    if (!info || info->kind != platform::FileKind::file) return "";
    const auto opened = platform::File::open(file, platform::OpenFor::reading);
    if (!opened) return "";
    std::string bytes(max_bytes, '\0');
    const std::span buffer(reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size());
    bytes.resize(opened->read_at(0, buffer).value_or(0));
    return bytes;
}

bool is_utf16(std::string_view text) { return text.starts_with("\xff\xfe") || text.starts_with("\xfe\xff"); }

// As far as lists of links go.
std::string plain_text(std::string text) {
    if (text.starts_with(byte_order_mark)) text.erase(0, byte_order_mark.size());
    if (!is_utf16(text)) return text;
    text.erase(0, 2);
    std::erase(text, '\0');
    return text;
}

// Whether mpv opens the link behind that text, and not only reads it in a comment or as the name of an XML
// format.
bool leads_to_link(std::string_view text, bool is_xml) {
    if (is_xml) {
        const std::string_view name = text.substr(0, text.find_last_of("\"'>\n") + 1);
        if (!name.ends_with("=\"") && !name.ends_with("='")) return true;
        const auto is_followed = [=](std::string_view attribute) {
            return name.substr(0, name.size() - 2).ends_with(attribute);
        };
        return std::ranges::any_of(followed_attributes, is_followed);
    }
    const std::string_view line = text.substr(text.find_last_of(std::string_view("\r\n\0", 3)) + 1);
    return !line.starts_with('#') || line.contains("URI=") || line.contains("mpv EDL");
}

}  // namespace

bool is_indirect_source(std::string_view source, std::string_view demuxer, std::string_view format) {
    const auto parts = wrapped_sources(source);
    if (!parts) return true;
    // A disc that its address does not name. Any other link cannot lead to this machine's files.
    if (!is_local(source) && std::ranges::none_of(*parts, is_local)) return demuxer == "disc";
    return demuxer == "timeline" || std::ranges::count(list_formats, format) > 0 || source.contains("://@") ||
           source.contains("concatf:");
}

bool is_list_file(const std::filesystem::path& file) {
    const auto info = platform::file_info(file);
    if (!info || info->size > max_list_bytes) return false;
    const std::string beginning = beginning_of(file, 1024);
    return !beginning.empty() && (is_utf16(beginning) || !beginning.contains('\0'));
}

bool is_list_of_links(const std::filesystem::path& file) {
    const std::string beginning = plain_text(beginning_of(file, max_beginning_bytes));
    const auto begins_with = [start = trim(beginning)](std::string_view text) {
        return starts_with_ignoring_ascii_case(start, text);
    };
    const bool needs_no_beginning = starts_with_ignoring_ascii_case(file.extension().native(), ".m3u");
    if (!needs_no_beginning && std::ranges::none_of(list_beginnings, begins_with)) return false;
    const auto content = platform::read_file(file, max_list_bytes);
    if (!content) return content.error().kind() == ErrorKind::too_large;  // no album has that many songs
    const std::string text = plain_text(*content);
    const bool is_xml = trim(text).starts_with('<');
    for (std::size_t end = 0; (end = text.find("://", end)) != text.npos; end += 3) {
        const std::string_view before = std::string_view(text).substr(0, end);
        if (!before.ends_with("file") && leads_to_link(before, is_xml)) return true;
    }
    return false;
}

bool is_indirect_file(const std::filesystem::path& file) {
    if (is_list_file(file)) return true;
    const auto opened = platform::File::open(file, platform::OpenFor::reading);
    return opened && has_linked_chapters([&](std::uint64_t offset, std::span<std::uint8_t> buffer) {
               return opened->read_at(offset, buffer).value_or(0);
           });
}

}  // namespace qv::media
