#include "src/dlna/renderer/media_types.h"

#include <algorithm>
#include <optional>
#include <set>

#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::dlna {

namespace {

constexpr std::size_t max_extension_size = 5;
constexpr std::size_t max_sink_mimes = 1024;  // the list goes to the interface at each of its polls

// Both are lists of words; the types stand in the order of preference.
struct Format {
    std::string_view extensions;
    std::string_view types;
};

constexpr Format formats[] = {
    {"mkv", "video/x-matroska video/x-mkv video/mkv"},
    {"mp4 m4v", "video/mp4"},
    {"mov", "video/quicktime video/mp4"},
    {"avi", "video/avi video/x-msvideo video/x-ms-avi video/msvideo video/x-avi video/divx video/x-divx"},
    {"divx", "video/divx video/x-divx video/avi video/x-msvideo video/x-ms-avi video/msvideo video/x-avi"},
    {"ts mts m2ts", "video/mp2t video/mp2ts video/vnd.dlna.mpeg-tts video/x-mpegts"},
    {"mpg mpe vob mpeg", "video/mpeg"},
    {"wmv", "video/x-ms-wmv"},
    {"asf", "video/x-ms-asf"},
    {"flv", "video/x-flv"},
    {"3gp", "video/3gpp"},
    {"ogv", "video/ogg"},
    {"webm", "video/webm"},
    {"m4a m4b aac", "audio/mp4 audio/aac"},
    {"mp3", "audio/mpeg"},
    {"ogg oga opus", "audio/ogg"},
    {"wav", "audio/wav audio/x-wav"},
    {"flac", "audio/flac audio/x-flac"},
};

constexpr std::string_view conversion_types =
    "video/mp2t video/vnd.dlna.mpeg-tts video/mp2ts video/x-mpegts video/mpeg";

using Words = std::vector<std::string_view>;

Words split_and_trim(std::string_view text, char separator) {
    Words words = split(text, separator);
    for (std::string_view& word : words) word = trim(word);
    return words;
}

bool lists(const auto& list, std::string_view word) {
    return std::ranges::any_of(
        list, [&](std::string_view entry) { return equals_ignoring_ascii_case(entry, word); });
}

std::optional<std::string_view> first_listed(const Words& types, std::span<const std::string> listed) {
    const auto found =
        std::ranges::find_if(types, [&](std::string_view type) { return lists(listed, type); });
    if (found == types.end()) return std::nullopt;
    return *found;
}

}  // namespace

std::vector<std::string> sink_mimes(std::string_view sink) {
    std::vector<std::string> mimes;
    std::set<std::string_view> seen;
    for (const std::string_view entry : split_and_trim(sink, ',')) {
        if (mimes.size() == max_sink_mimes) break;
        const Words fields = split_and_trim(entry, ':');
        if (fields.size() < 3 || fields[0] != "http-get" || fields[2].empty()) continue;
        if (seen.insert(fields[2]).second) mimes.emplace_back(fields[2]);
    }
    return mimes;
}

std::string path_extension(std::string_view path) {
    const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
    const std::size_t point = name.rfind('.');
    if (point == name.npos || name.size() - point - 1 > max_extension_size) return "";
    return ascii_lower(name.substr(point + 1));
}

std::string url_extension(std::string_view url) {
    return path_extension(url.substr(0, url.find_first_of("?#")));
}

std::string choose_dlna_mime(std::span<const std::string> listed, std::string_view extension,
                             std::string_view given) {
    for (const Format& format : formats) {
        if (!lists(split(format.extensions, ' '), extension)) continue;
        const Words types = split(format.types, ' ');
        return std::string(first_listed(types, listed).value_or(lists(types, given) ? given : types.front()));
    }
    return std::string(given);
}

std::string choose_conversion_mime(std::span<const std::string> listed) {
    const Words types = split(conversion_types, ' ');
    return std::string(first_listed(types, listed).value_or(types.front()));
}

}  // namespace qv::dlna
