#include "src/cast/server/served_item.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"

namespace qv::cast {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_hidden_extension = 8;

// clang-format off
constexpr std::pair<std::string_view, std::string_view> mime_types[] = {
    {"mp4", "video/mp4"}, {"m4v", "video/mp4"}, {"m4s", "video/mp4"}, {"mkv", "video/x-matroska"},
    {"webm", "video/webm"}, {"avi", "video/x-msvideo"}, {"divx", "video/divx"}, {"mov", "video/quicktime"},
    {"ts", "video/mp2t"}, {"m2ts", "video/mp2t"}, {"mts", "video/mp2t"},
    {"mpg", "video/mpeg"}, {"mpe", "video/mpeg"}, {"mpeg", "video/mpeg"}, {"vob", "video/mpeg"},
    {"wmv", "video/x-ms-wmv"}, {"asf", "video/x-ms-asf"}, {"flv", "video/x-flv"}, {"3gp", "video/3gpp"},
    {"ogv", "video/ogg"}, {"mp3", "audio/mpeg"}, {"m4a", "audio/mp4"}, {"m4b", "audio/mp4"},
    {"aac", "audio/mp4"}, {"ogg", "audio/ogg"}, {"oga", "audio/ogg"}, {"opus", "audio/ogg"},
    {"wav", "audio/wav"}, {"flac", "audio/flac"}, {"m3u8", hls_content_type}, {"vtt", "text/vtt"},
};
// clang-format on

std::string hidden_served_name(const std::string& id, std::string_view file_name) {
    const std::size_t dot = file_name.rfind('.');
    if (dot == std::string_view::npos || dot == 0) return id;
    const std::string_view extension = file_name.substr(dot + 1);
    const bool is_plain =
        !extension.empty() && extension.size() <= max_hidden_extension &&
        std::ranges::all_of(extension, [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); });
    return is_plain ? id + "." + ascii_lower(extension) : id;
}

}  // namespace

std::string_view media_mime_for_extension(std::string_view name) {
    const std::string_view extension = name.substr(name.rfind('.') + 1);
    for (const auto& [known, type] : mime_types) {
        if (equals_ignoring_ascii_case(extension, known)) return type;
    }
    return "application/octet-stream";
}

Result<ServedItem> file_item(CastCache& cache, const fs::path& file, bool hidden) {
    if (!platform::is_file(file, platform::Links::keep)) return fail("no such file");
    QV_TRY(auto opened, platform::File::open(file, platform::OpenFor::reading));
    const std::string name = path_text(file.filename());
    return ServedItem{.source = ServedFile{net::share_file(std::move(opened))},
                      .content_type = std::string(media_mime_for_extension(name)),
                      .file_name = name,
                      .hidden = hidden,
                      .claim = cache.claim(file)};
}

Result<ServedItem> package_item(CastCache& cache, const fs::path& playlist) {
    if (!platform::is_file(playlist, platform::Links::keep)) return fail("no such file");
    const auto folder = platform::canonical_path(playlist.parent_path());
    if (!folder || !cache.is_package(*folder)) return fail("not a prepared session");
    return ServedItem{.source = ServedPackage{*folder},
                      .content_type = std::string(hls_content_type),
                      .file_name = path_text(playlist.filename()),
                      .claim = cache.claim(*folder)};
}

ServedItem torrent_item(ServedTorrent torrent, std::string name, bool hidden) {
    std::string content_type(media_mime_for_extension(name));
    return {std::move(torrent), std::move(content_type), std::move(name), hidden};
}

ServedItem conversion_item(const Conversion& conversion, std::string content_type) {
    const bool single_file = conversion.job->settings().single_file;
    return {ServedConversion{conversion.job}, std::move(content_type),
            single_file ? std::string(media::stream_file_name) : "index.m3u8", single_file,
            conversion.folder};
}

std::string served_name(const ServedItem& item, const std::string& id) {
    return item.hidden ? hidden_served_name(id, item.file_name) : percent_encode(item.file_name);
}

}  // namespace qv::cast
