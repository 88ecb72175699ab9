#include "src/media/media_source.h"

#include <algorithm>
#include <string>

#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"

namespace qv::media {
namespace {

bool is_slash(char c) { return c == '/' || c == '\\'; }

bool take_prefix_ignoring_case(std::string_view& text, std::string_view prefix) {
    if (!starts_with_ignoring_ascii_case(text, prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

bool take_number(std::string_view& text) {
    const auto digits = std::ranges::find_if_not(text, is_ascii_digit) - text.begin();
    text.remove_prefix(static_cast<std::size_t>(digits));
    return digits > 0;
}

std::string with_slashes(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return path;
}

std::string comparable(std::string_view path) { return with_slashes(lower_case(path)); }

bool starts_with_folder(std::string_view path, std::string_view folder) {
    while (folder.ends_with('/')) folder.remove_suffix(1);
    if (folder.empty() || !path.starts_with(folder)) return false;
    return path.size() == folder.size() || path[folder.size()] == '/';
}

// `comparable_path` saves the work for each further folder.
bool is_held(std::string_view path, std::string_view comparable_path, std::string_view folder) {
    if (!starts_with_folder(comparable_path, comparable(folder))) return false;
    // All bytes that are not UTF-8 look alike there, as they do in what the interface was told of such a
    // file. Two real names differ.
    return is_valid_utf8(path) || is_valid_utf8(folder) ||
           starts_with_folder(with_slashes(ascii_lower(path)), with_slashes(ascii_lower(folder)));
}

}  // namespace

MediaSourceKind classify_media_source(std::string_view source) {
    source = trim(source);
    if (source.empty()) return MediaSourceKind::other;
    if (starts_with_ignoring_ascii_case(source, "magnet:") ||
        starts_with_ignoring_ascii_case(source, "torrent:") || !streamed_torrent_file(source).empty()) {
        return MediaSourceKind::torrent;
    }
    const bool on_drive =
        source.size() >= 3 && is_ascii_letter(source[0]) && source[1] == ':' && is_slash(source[2]);
    if (on_drive || starts_with_ignoring_ascii_case(source, "file:") || is_slash(source.front())) {
        return MediaSourceKind::local;
    }
    return address_scheme(source).empty() ? MediaSourceKind::other : MediaSourceKind::link;
}

std::string_view streamed_torrent_file(std::string_view source) {
    constexpr std::size_t hash_digits = 40;
    std::string_view text = trim(source);
    if (!take_prefix_ignoring_case(text, "http://127.0.0.1:") &&
        !take_prefix_ignoring_case(text, "https://127.0.0.1:"))
        return {};
    if (!take_number(text) || !text.starts_with("/t/")) return {};
    text.remove_prefix(3);
    const std::string_view file = text;
    if (!parse_hex<hash_digits / 2>(text.substr(0, hash_digits))) return {};
    text.remove_prefix(hash_digits);
    if (!text.starts_with('/')) return {};
    text.remove_prefix(1);
    return take_number(text) && (text.empty() || text.front() == '/') ? file : std::string_view();
}

std::string_view address_scheme(std::string_view text) {
    const auto end = std::ranges::find_if_not(text, [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '-' || c == '.';
    });
    if (end == text.end() || *end != ':' || !is_ascii_letter(text.front())) return {};
    return {text.begin(), end};
}

std::string source_of_file(const std::filesystem::path& file) {
    if (is_valid_utf8(file.native())) return file.native();
    return "file://" + percent_encode(file.native(), "-._~/");
}

std::string cached_name(std::string_view source) {
    const auto path = path_of_source(source);
    return path && path->is_absolute() ? source_of_file(*path) : std::string(source);
}

std::string plain_link(std::string_view link) {
    take_prefix(link, "ytdl://");
    return without_login(link);
}

std::string without_trackers(std::string_view source) {
    if (!starts_with_ignoring_ascii_case(trim(source), "magnet:")) return std::string(source);
    constexpr std::string_view name = "urn:btih:";
    const std::string link = ascii_lower(percent_decode(source));
    const auto begin = std::ranges::search(link, name).end();
    const auto end = std::find(begin, link.end(), '&');
    return "torrent:" + std::string(begin, end);
}

std::optional<std::filesystem::path> path_of_source(std::string_view source) {
    if (source.starts_with('/')) return source;
    if (take_prefix_ignoring_case(source, "file:")) {
        if (source.starts_with("//")) source.remove_prefix(std::min(source.find('/', 2), source.size()));
        return percent_decode(source).c_str();  // mpv, too, reads no further than a zero byte
    }
    if (source.contains("://") || classify_media_source(source) == MediaSourceKind::torrent)
        return std::nullopt;
    return source;
}

bool path_is_under_folder(std::string_view path, std::string_view folder) {
    return is_held(path, comparable(path), folder);
}

bool path_is_under_any_folder(std::string_view path, std::span<const std::string> folders) {
    if (folders.empty()) return false;
    const std::string held = comparable(path);
    return std::ranges::any_of(folders,
                               [&](const std::string& folder) { return is_held(path, held, folder); });
}

bool plays_disc_with_any(std::string_view source, std::span<const std::string> paths) {
    std::string folder = comparable(source);
    for (const std::string_view index : {"/video_ts.ifo", "/movieobject.bdmv"})
        if (folder.ends_with(index)) folder.resize(folder.size() - index.size());
    while (folder.ends_with('/')) folder.pop_back();
    if (folder.empty()) return false;
    const bool is_inside = folder.ends_with("/video_ts") || folder.ends_with("/bdmv");
    return std::ranges::any_of(paths, [&](const std::string& path) {
        const std::string file = comparable(path);
        std::string_view rest = file;
        if (!take_prefix(rest, folder)) return false;
        if (is_inside) return rest.starts_with('/');
        // A DVD's files may also lie there without a folder of their own.
        return rest.starts_with("/video_ts") || rest.starts_with("/vts_") || rest.starts_with("/bdmv");
    });
}

std::uint64_t stable_str_hash(std::string_view text) {
    return SipHash13().update(text).update("\xff").finish();
}

}  // namespace qv::media
