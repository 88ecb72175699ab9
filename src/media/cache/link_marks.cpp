#include "src/media/cache/link_marks.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"
#include "src/media/media_source.h"
#include "src/media/wrapped_sources.h"

namespace qv::media {

namespace {

bool is_link(std::string_view source) { return classify_media_source(source) == MediaSourceKind::link; }

std::string link_mark(std::string_view text) { return fmt::format("{:016x}", stable_str_hash(text)); }

// A password must not be told by its hash.
std::string comparable(std::string_view link) { return lower_case(plain_link(link)); }

// The source itself, or those inside of it; none unless all are links.
std::vector<std::string> links_of(std::string_view source) {
    auto links = wrapped_sources(source);
    if (links && links->empty()) links->emplace_back(source);
    return links && std::ranges::all_of(*links, is_link) ? *std::move(links) : std::vector<std::string>();
}

}  // namespace

bool may_name_link(std::string_view source) {
    const auto parts = wrapped_sources(source);
    return !parts || (parts->empty() ? is_link(source) : std::ranges::any_of(*parts, is_link));
}

std::string link_marks(std::string_view source) {
    std::vector<std::string> links = links_of(source);
    if (links.empty()) links.emplace_back(source);
    std::string marks;
    for (const std::string& link : links) {
        const std::string text = comparable(link);
        for (std::size_t end = text.find("://") + 2; end != text.npos;) {
            end = text.find_first_of("/?#", end + 1);
            marks += link_mark(std::string_view(text).substr(0, end)) + ' ';
        }
    }
    return marks;
}

std::string without_secrets(std::string_view source) {
    if (const std::string torrent = without_trackers(source); torrent != source)
        return "magnet:?xt=urn:btih:" + torrent.substr(torrent.find(':') + 1);
    if (source.starts_with(link_record) || !may_name_link(source)) return std::string(source);
    if (links_of(source).empty()) return std::string(link_record);
    return fmt::format("{}{}://{}", link_record, address_scheme(source), link_marks(source));
}

std::function<bool(std::string_view)> link_marks_filter(const SourceFilter& filter,
                                                        const std::vector<std::string>& names) {
    if (filter("http://link"))
        return [](std::string_view) { return true; };  // as where only some folders are allowed
    std::vector<std::string> picked;
    for (const std::string& name : names) {
        std::vector<std::string> links = links_of(name);
        links.push_back(name);
        for (const std::string& each : links) {
            if (!is_link(each)) continue;
            std::string link = comparable(each);
            link.resize(link.find_last_not_of('/') + 1);
            for (const char* before : {"", "ytdl://"})  // as earlier versions have kept it
                picked.push_back(link_mark(before + link));
        }
    }
    return [picked](std::string_view marks) {
        return std::ranges::any_of(picked, [&](const std::string& mark) { return marks.contains(mark); });
    };
}

}  // namespace qv::media
