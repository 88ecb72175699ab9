#include "src/catalog/releases/title_rules.h"

#include <algorithm>
#include <bitset>
#include <optional>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::catalog {

namespace {

using Tokens = std::span<const TitleToken>;

constexpr int max_season = 99;
constexpr int max_season_span = 40;
constexpr int uhd_height = 2160;
constexpr std::size_t max_languages = 16;  // in one title

// --- Single words ---------------------------------------------------------------------------------

bool is_digits(std::string_view word) { return !word.empty() && std::ranges::all_of(word, is_ascii_digit); }

// 1 to 99, in one or two digits.
std::optional<int> small_number_of_token(std::string_view word) {
    if (word.size() > 2 || !is_digits(word)) return std::nullopt;
    const auto number = parse_number<int>(word);
    return number > 0 ? number : std::nullopt;
}

std::optional<int> year_of_token(std::string_view word) {
    const auto number = word.size() == 4 ? parse_number<int>(word) : std::nullopt;
    return number >= 1900 && number <= 2100 ? number : std::nullopt;
}

// "1080p", "576i"
std::optional<int> resolution_of_token(std::string_view word) {
    constexpr int heights[] = {360, 480, 540, 576, 720, 1080, 1440, 2160, 4320};
    if (!word.ends_with('p') && !word.ends_with('i')) return std::nullopt;
    const auto number = parse_number<int>(word.substr(0, word.size() - 1));
    return number && std::ranges::binary_search(heights, *number) ? number : std::nullopt;
}

// "s1", "s01e05"
std::optional<int> season_of_token(std::string_view word) {
    if (!word.starts_with('s')) return std::nullopt;
    word.remove_prefix(1);
    const std::size_t episode = word.find('e');
    if (episode != word.npos && !is_digits(word.substr(episode + 1))) return std::nullopt;
    return small_number_of_token(word.substr(0, episode));
}

bool is_season_word(std::string_view word) {
    return is_one_of(word, "season", "seasons", "сезон", "сезоны", "сезона", "сезонов");
}

bool is_release_tag(std::string_view word) {
    return is_season_word(word) ||
           is_one_of(word, "4k", "uhd", "web", "blu", "dvd", "avc", "hdtv", "x264", "x265", "h264", "h265",
                     "hevc", "webdl", "bdrip", "remux", "hdrip", "webrip", "bluray", "dvdrip", "bdremux",
                     "hdtvrip", "webdlrip", "complete", "серии", "серия");
}

// --- Titles ---------------------------------------------------------------------------------------

bool may_end_title(const TitleToken& next) {
    return year_of_token(next.word) || resolution_of_token(next.word) || season_of_token(next.word) ||
           is_release_tag(next.word) || next.separator.contains(" - ") || next.separator.contains(" – ");
}

TitlePrefixes titles_of_piece(std::string piece) {
    if (!trim(piece).contains(' ')) {
        std::ranges::replace_if(
            piece, [](char c) { return c == '.' || c == '_'; }, ' ');
    }
    TitlePrefixes titles;
    for (const TitleToken& token : tokenize_title(piece)) {
        if (!titles.text.empty()) {
            if (may_end_title(token)) titles.ends.push_back(titles.text.size());
            titles.text += ' ';
        }
        titles.text += token.word;
    }
    if (!titles.text.empty()) titles.ends.push_back(titles.text.size());
    return titles;
}

// Without the groups in front and the remarks behind.
std::string_view name_part(std::string_view title) {
    title = trim(title);
    while (title.starts_with('[') && title.contains(']'))
        title = trim_start(title.substr(title.find(']') + 1));
    return title.substr(0, title.find_first_of("([|"));
}

std::vector<TitlePrefixes> titles_of(std::string_view title) {
    constexpr std::string_view between_languages = " / ";
    std::vector<TitlePrefixes> pieces;
    for (std::string_view rest = name_part(title);;) {
        const std::size_t end = rest.find(between_languages);
        TitlePrefixes titles = titles_of_piece(std::string(rest.substr(0, end)));
        if (!titles.ends.empty()) pieces.push_back(std::move(titles));
        if (end == rest.npos || pieces.size() == max_languages) return pieces;
        rest.remove_prefix(end + between_languages.size());
    }
}

// --- The picture ----------------------------------------------------------------------------------

template <class... Words>
bool has_word(Tokens tokens, const Words&... words) {
    return std::ranges::any_of(tokens,
                               [&](const TitleToken& token) { return is_one_of(token.word, words...); });
}

int quality_of(Tokens tokens) {
    int height = 0;
    for (const TitleToken& token : tokens)
        height = std::max(height, resolution_of_token(token.word).value_or(0));
    return height == 0 && has_word(tokens, "uhd", "4k") ? uhd_height : height;
}

std::string video_type_of(Tokens tokens) {
    const auto is_dolby_vision = [](const TitleToken& first, const TitleToken& second) {
        return first.word == "dolby" && second.word == "vision";
    };
    if (has_word(tokens, "dv", "dovi") ||
        std::ranges::adjacent_find(tokens, is_dolby_vision) != tokens.end()) {
        return "dv";
    }
    return has_word(tokens, "hdr10plus", "hdr10", "hdr", "hlg") ? "hdr" : "";
}

// --- Seasons --------------------------------------------------------------------------------------

struct SeasonRange {
    int first;
    int last;
};

bool follows_dash(const TitleToken& token) {
    return token.separator.contains('-') || token.separator.contains("–");
}

// The end of the range that begins with `season` at tokens[at]: "S01-S05", "season 1-3".
int last_season(Tokens tokens, std::size_t at, int season) {
    if (at + 1 == tokens.size() || !follows_dash(tokens[at + 1])) return season;
    auto last = season_of_token(tokens[at + 1].word);
    // In "S02E01-08" the number is an episode.
    const bool after_episode = season_of_token(tokens[at].word) && tokens[at].word.contains('e');
    if (!last && !after_episode) last = small_number_of_token(tokens[at + 1].word);
    return last && *last > season && *last - season <= max_season_span ? *last : season;
}

std::optional<SeasonRange> seasons_at(Tokens tokens, std::size_t at) {
    const auto number_at = [&](std::size_t index) {  // an index before the first has wrapped around
        return index < tokens.size() ? small_number_of_token(tokens[index].word) : std::nullopt;
    };
    if (const auto season = season_of_token(tokens[at].word)) {
        return SeasonRange{*season, last_season(tokens, at, *season)};
    }
    if (!is_season_word(tokens[at].word)) return std::nullopt;
    if (const auto season = number_at(at + 1))
        return SeasonRange{*season, last_season(tokens, at + 1, *season)};

    const auto season = number_at(at - 1);  // "2 сезон", "1-3 сезон"
    if (!season) return std::nullopt;
    const int first = follows_dash(tokens[at - 1]) ? number_at(at - 2).value_or(*season) : *season;
    return SeasonRange{std::min(first, *season), last_season(tokens, at, *season)};
}

std::vector<std::int32_t> seasons_of(Tokens tokens) {
    std::bitset<max_season + 1> named;
    for (std::size_t at = 0; at < tokens.size(); ++at) {
        const auto range = seasons_at(tokens, at);
        if (!range) continue;
        for (int season = range->first; season <= range->last; ++season) named.set(season);
    }
    std::vector<std::int32_t> seasons;
    for (int season = 1; season <= max_season; ++season) {
        if (named[season]) seasons.push_back(season);
    }
    return seasons;
}

// --- Comparing ------------------------------------------------------------------------------------

char32_t fold_character(char32_t character) {
    constexpr std::u32string_view cyrillic = U"авекмнорстухё";
    constexpr std::u32string_view latin = U"abekmhopctyxe";
    std::string text;
    append_character(text, character);
    const std::string lower = lower_case_each(text);
    std::string_view rest = lower;
    const char32_t first = take_character(rest);
    const std::size_t look_alike = cyrillic.find(first);
    return look_alike == cyrillic.npos ? first : latin[look_alike];
}

}  // namespace

std::vector<TitleToken> tokenize_title(std::string_view title) {
    const auto take_run = [&title](bool alphanumeric) {
        const std::string_view before = title;
        for (std::string_view rest = title; !rest.empty(); title = rest) {
            if (is_alphanumeric(take_character(rest)) != alphanumeric) break;
        }
        return before.substr(0, before.size() - title.size());
    };
    std::vector<TitleToken> tokens;
    for (;;) {
        const std::string_view separator = take_run(false);
        const std::string_view word = take_run(true);
        if (word.empty()) return tokens;
        tokens.push_back({separator, lower_case_each(word)});
    }
}

TitleFacts read_release_title(std::string_view title) {
    TitleFacts facts{.titles = titles_of(title)};
    const std::vector<TitleToken> tokens = tokenize_title(title);
    for (const TitleToken& token : tokens) {
        if (const auto year = year_of_token(token.word)) facts.years.push_back(*year);
    }
    facts.quality = quality_of(tokens);
    facts.video_type = video_type_of(tokens);
    facts.seasons = seasons_of(tokens);
    return facts;
}

std::string normalize_title_for_match(std::string_view title) {
    std::string normal;
    while (!title.empty()) {
        const char32_t folded = fold_character(take_character(title));
        if (is_alphanumeric(folded)) append_character(normal, folded);
    }
    return normal;
}

bool matches_title(const TitlePrefixes& titles, std::span<const std::string> normal_forms) {
    std::string normal;
    std::size_t begin = 0;
    for (const std::size_t end : titles.ends) {
        normal += normalize_title_for_match(std::string_view(titles.text).substr(begin, end - begin));
        if (std::ranges::find(normal_forms, normal) != normal_forms.end()) return true;
        begin = end;
    }
    return false;
}

}  // namespace qv::catalog
