#include "src/catalog/covers/nfo.h"

#include <fmt/core.h>

#include <filesystem>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::catalog {

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_nfo_size = std::uint64_t{256} << 10;

std::optional<std::int64_t> leading_digits(std::string_view text) {
    const auto number = parse_number<std::int64_t>(text.substr(0, text.find_first_not_of("0123456789")));
    return number > 0 ? number : std::nullopt;
}

// What follows the first occurrence; empty when there is none.
std::string_view after(std::string_view text, std::string_view mark) {
    const std::size_t at = text.find(mark);
    return at == text.npos ? std::string_view() : text.substr(at + mark.size());
}

std::optional<std::int64_t> id_in_tags(std::string_view text) {
    constexpr std::string_view unique_id = "<uniqueid";
    for (std::string_view rest = text; rest.contains(unique_id);) {
        rest = after(rest, unique_id);
        if (!rest.contains('>')) return std::nullopt;
        const std::string_view attributes = rest.substr(0, rest.find('>'));
        rest = after(rest, ">");
        if (!attributes.contains(R"(type="tmdb")") && !attributes.contains("type='tmdb'")) continue;
        if (const auto id = leading_digits(trim_start(rest))) return id;
    }
    return leading_digits(trim_start(after(text, "<tmdbid>")));
}

std::vector<fs::path> nfo_candidates(const fs::path& video) {
    const auto folder = platform::parent_folder(video);
    if (!folder) return {};
    std::vector<fs::path> candidates;
    if (auto name = platform::last_name(video))
        candidates.push_back(*folder / name->replace_extension(".nfo"));
    candidates.push_back(*folder / "movie.nfo");
    candidates.push_back(*folder / "tvshow.nfo");
    if (const auto series = platform::parent_folder(*folder)) candidates.push_back(*series / "tvshow.nfo");
    return candidates;
}

}  // namespace

std::optional<NfoMatch> parse_nfo(std::string_view content, std::string_view domain) {
    const std::string text = ascii_lower(content);
    for (const char* kind : {"movie", "tv"}) {
        const auto id = leading_digits(after(text, fmt::format("{}/{}/", domain, kind)));
        if (id && !domain.empty()) return NfoMatch{kind, *id};
    }
    const bool series = text.contains("<tvshow");
    if (text.contains("<episodedetails") || (!series && !text.contains("<movie"))) return std::nullopt;
    const auto id = id_in_tags(text);
    if (!id) return std::nullopt;
    return NfoMatch{series ? "tv" : "movie", *id};
}

std::optional<NfoMatch> find_nfo_id(std::string_view video, std::string_view domain) {
    const auto path = media::path_of_source(video);
    if (!path || !path->is_absolute()) return std::nullopt;
    for (const fs::path& candidate : nfo_candidates(*path)) {
        if (media::is_private_media(media::source_of_file(candidate))) continue;
        const auto content = platform::read_file(candidate, max_nfo_size);
        if (!content) continue;
        if (auto match = parse_nfo(*content, domain)) return match;
    }
    return std::nullopt;
}

}  // namespace qv::catalog
