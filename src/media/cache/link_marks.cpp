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

}  // namespace

bool may_name_link(std::string_view source) {
    const auto parts = wrapped_sources(source);
    return !parts || (parts->empty() ? is_link(source) : std::ranges::any_of(*parts, is_link));
}

std::string link_marks(std::string_view link) {
    const std::string text = comparable(link);
    std::string marks;
    for (std::size_t end = text.find("://") + 2; end != text.npos;) {
        end = text.find('/', end + 1);
        marks += link_mark(std::string_view(text).substr(0, end)) + ' ';
    }
    return marks;
}

std::string without_secrets(std::string_view source) {
    if (source.starts_with(link_record) || !may_name_link(source)) return std::string(source);
    const auto parts = wrapped_sources(source);
    return std::string(link_record) + (parts && parts->empty() ? link_marks(source) : "");
}

std::function<bool(std::string_view)> link_marks_filter(const SourceFilter& filter,
                                                        const std::vector<std::string>& names) {
    if (filter("http://link"))
        return [](std::string_view) { return true; };  // as where only some folders are allowed
    std::vector<std::string> picked;
    for (const std::string& name : names) {
        if (!is_link(name)) continue;
        const std::string link = comparable(name);
        picked.push_back(link_mark(std::string_view(link).substr(0, link.find_last_not_of('/') + 1)));
    }
    return [picked](std::string_view marks) {
        return std::ranges::any_of(picked, [&](const std::string& mark) { return marks.contains(mark); });
    };
}

}  // namespace qv::media
