#include "src/media/wrapped_sources.h"

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"

namespace qv::media {
namespace {

using Sources = std::vector<std::string>;

// Keeps the work linear in the length of the text.
constexpr int max_depth = 8;

// Callers ask the disk about each, while a film waits.
constexpr std::size_t max_sources = 1000;

// Takes what stands before the first of these characters, or everything.
std::string_view take_until(std::string_view& text, std::string_view ends) {
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

Sources whole(std::string_view text) { return {std::string(text)}; }

template <char mark>
Sources behind(std::string_view text) {
    return whole(text.substr(text.find(mark) + 1));
}

template <char separator>
Sources split_at(std::string_view text) {
    Sources sources;
    for (const char ends[] = {separator, '\0'}; !text.empty(); take_prefix(text, ends))
        sources.emplace_back(take_until(text, ends));
    return sources;
}

// "PERCENT-ENCODED ARCHIVE|ENTRY"
Sources archive_of(std::string_view text) { return {percent_decode(take_until(text, "|"))}; }

// "[TITLE]/PATH". mpv takes "/films/a" for the relative path "films/a", but whoever wrote it meant the other.
Sources disc_of(std::string_view text) {
    take_until(text, "/");
    if (!take_prefix(text, "/") || text.empty()) return {};
    if (text.starts_with('/')) return whole(text);
    return {std::string(text), '/' + std::string(text)};
}

// A title may also be a playlist, "mpls/NUMBER".
Sources blu_ray_of(std::string_view text) {
    take_prefix(text, "mpls/");
    return disc_of(text);
}

// Takes a filter's options, "[NAME=]VALUE:…", and returns the first unless another is named "filename".
std::string_view take_filename_option(std::string_view& graph) {
    std::string_view file;
    do {
        std::string_view name;
        std::string_view rest = graph = trim_start(graph);
        if (const std::string_view word = take_until(rest, "=/':,;["); take_prefix(rest, "=")) {
            name = trim(word);
            graph = trim_start(rest);
        }
        const bool is_quoted = take_prefix(graph, "'");
        const std::string_view value = take_until(graph, is_quoted ? "'" : ":,;[");
        if (is_quoted) take_prefix(graph, "'");
        if (name == "filename" || (name.empty() && file.empty())) file = trim(value);
    } while (take_prefix(graph, ":"));
    return file;
}

// The files that the filters "movie" and "amovie" read in a filter graph: "movie[@ID]=OPTIONS".
Sources movies_of(std::string_view graph) {
    constexpr std::string_view filter = "movie";
    Sources files;
    for (std::size_t at = graph.find(filter); at != std::string_view::npos; at = graph.find(filter)) {
        graph.remove_prefix(at + filter.size());
        take_until(graph, "=,;[");
        if (take_prefix(graph, "=")) files.emplace_back(take_filename_option(graph));
    }
    return files;
}

// mpv's EDL: segments end at ";" or a line feed, their parameters at ",". A parameter is "[NAME=]VALUE", and
// a value "%LENGTH%TEXT" may contain anything.
std::string_view take_edl_value(std::string_view& text) {
    if (!take_prefix(text, "%")) return take_until(text, ",;\n");
    const std::size_t length = parse_number<std::size_t>(take_until(text, "%")).value_or(0);
    take_prefix(text, "%");
    const std::string_view value = text.substr(0, length);
    text.remove_prefix(value.size());
    return value;
}

Sources edl_files(std::string_view text) {
    Sources files;
    for (bool begins_segment = true; !text.empty();) {
        bool is_file = begins_segment && !text.starts_with('!');  // "!" begins a header
        std::string_view rest = text;
        if (const std::string_view name = take_until(rest, "=%,;\n"); take_prefix(rest, "=")) {
            is_file = name == "file";
            text = rest;
        }
        if (const std::string_view value = take_edl_value(text); is_file) files.emplace_back(value);
        begins_segment = !text.starts_with(',');
        if (!text.empty()) text.remove_prefix(1);
    }
    return files;
}

// The first that fits holds. Like mpv, in any case of letters.
constexpr std::pair<std::string_view, Sources (*)(std::string_view rest)> wrappers[] = {
    // mpv's
    {"lavf://file:", whole},
    {"lavf://", whole},
    {"ffmpeg://file:", whole},
    {"ffmpeg://", whole},
    {"appending://", whole},
    {"slice://", behind<'@'>},
    {"mf://@", whole},
    {"mf://", split_at<','>},
    {"archive://", archive_of},
    {"edl://", edl_files},
    {"av://lavfi:", movies_of},
    {"avdevice://lavfi:", movies_of},
    {"av://libcdio:", whole},
    {"avdevice://libcdio:", whole},
    {"dvd://", disc_of},
    {"dvdnav://", disc_of},
    {"bd://", blu_ray_of},
    {"bdnav://", blu_ray_of},
    {"br://", blu_ray_of},
    {"brnav://", blu_ray_of},
    {"bluray://", blu_ray_of},
    {"bluraynav://", blu_ray_of},
    {"cdda://", whole},
    // FFmpeg's
    {"async:", whole},
    {"bluray:", whole},
    {"cache:", whole},
    {"concat:", split_at<'|'>},
    {"concatf:", whole},
    {"subfile:", whole},
    {"subfile,", behind<':'>},
};

// Addresses that hold a file's whole content, which may be a list in any format.
bool is_content(std::string_view source) {
    return starts_with_ignoring_ascii_case(source, "memory://") ||
           starts_with_ignoring_ascii_case(source, "hex://");
}

// False when nobody can tell.
bool add_wrapped_sources(std::string_view source, int depth, Sources& found) {
    if (is_content(source)) return false;
    const auto wrapper = std::ranges::find_if(
        wrappers, [&](const auto& each) { return starts_with_ignoring_ascii_case(source, each.first); });
    if (wrapper == std::end(wrappers)) {
        if (depth > 0 && !source.empty()) found.emplace_back(source);
        return found.size() <= max_sources;
    }
    if (depth == max_depth) return false;
    return std::ranges::all_of(
        wrapper->second(source.substr(wrapper->first.size())),
        [&](const std::string& inner) { return add_wrapped_sources(inner, depth + 1, found); });
}

}  // namespace

std::optional<std::vector<std::string>> wrapped_sources(std::string_view source) {
    Sources found;
    if (!add_wrapped_sources(source, 0, found)) return std::nullopt;
    return found;
}

}  // namespace qv::media
