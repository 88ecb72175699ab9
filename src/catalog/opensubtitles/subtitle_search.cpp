#include "src/catalog/opensubtitles/subtitle_search.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <ranges>
#include <set>

#include "base/json_members.h"
#include "base/numbers.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "src/catalog/film_privacy.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"
#include "src/media/release_hash.h"

namespace qv::catalog {

namespace {

// Each result repeats its entry's texts, so these two keep a page in proportion to the answer.
constexpr std::size_t max_release_size = 512;
constexpr std::size_t max_language_size = 16;
// A page of the service has some sixty, and the interface waits while it takes them over.
constexpr std::size_t max_results = 500;

// --- The request; "" stands for a parameter that is left out ---

Result<std::string> hash_parameter(const std::string& source) {
    const auto file = media::path_of_source(source);
    if (!file) return "";
    QV_TRY(const auto found, media::release_file_hash(*file));
    return fmt::format("{:016x}", found.hash);
}

std::string id_parameter(const Json& id) {
    auto number = id.as_u64();
    if (id.is_text()) {
        std::string_view digits = trim(id.text());
        if (starts_with_ignoring_ascii_case(digits, "tt")) digits.remove_prefix(2);
        number = parse_number<std::uint64_t>(digits);
    }
    return number > 0u ? std::to_string(*number) : "";
}

std::string number_parameter(std::optional<std::uint32_t> number) {
    return number ? std::to_string(*number) : "";
}

std::string languages_parameter(const Json& languages) {
    std::set<std::string> sorted;
    for (const Json& list : languages.is_array() ? languages.array() : JsonArray{languages}) {
        if (!list.is_text()) continue;
        for (const auto code : std::views::split(list.text(), ',')) {
            sorted.insert(ascii_lower(trim(std::string_view(code.begin(), code.end()))));
        }
    }
    sorted.erase("");
    return fmt::format("{}", fmt::join(sorted, ","));
}

// Sorted, in lower case and without empty ones: the service redirects every other spelling.
Result<QueryPairs> search_parameters(const SubtitleQuery& query, std::string hash) {
    QueryPairs pairs{{"moviehash", std::move(hash)},
                     {"query", lower_case(trim(query.text.value_or("")))},
                     {"imdb_id", id_parameter(query.imdb_id)},
                     {"tmdb_id", id_parameter(query.tmdb_id)}};
    const auto is_empty = [](const auto& pair) { return pair.second.empty(); };
    if (std::ranges::all_of(pairs, is_empty)) return fail("empty_query");
    pairs.insert(pairs.end(), {{"season_number", number_parameter(query.season)},
                               {"episode_number", number_parameter(query.episode)},
                               {"year", number_parameter(query.year)},
                               {"languages", languages_parameter(query.languages)},
                               {"page", number_parameter(query.page)}});
    std::erase_if(pairs, is_empty);
    std::ranges::sort(pairs);
    return pairs;
}

// Blocks on the disk.
Result<> check_privacy(const std::string& source, const std::filesystem::path& torrents_folder) {
    if (!source.empty() && may_be_private(source, torrents_folder)) return fail("private");
    return {};
}

// --- The answer ---

std::optional<std::string> short_text_member(const Json& object, std::string_view key, std::size_t max_size) {
    const auto text = text_member(object, key);
    if (!text) return std::nullopt;
    return std::string(first_bytes(*text, max_size));
}

void add_files_of(const Json& attributes, std::vector<SubtitleResult>& results) {
    const auto flag = [&](std::string_view key) { return bool_member(attributes, key).value_or(false); };
    const auto fps = member(attributes, "fps").as_f64();
    SubtitleResult result{.release = short_text_member(attributes, "release", max_release_size),
                          .language = short_text_member(attributes, "language", max_language_size),
                          .downloads = integer_member(attributes, "download_count").value_or(0),
                          .hearing_impaired = flag("hearing_impaired"),
                          .hash_match = flag("moviehash_match"),
                          .machine_translated = flag("machine_translated") || flag("ai_translated"),
                          .fps = fps > 0.0 ? fps : std::nullopt};
    for (const Json& file : array_member(attributes, "files")) {
        if (results.size() == max_results) return;
        result.file = integer_member(file, "file_id").value_or(0);
        result.name = text_member(file, "file_name");
        if (result.file > 0) results.push_back(result);
    }
}

Result<SubtitlePage> parse_subtitle_page(const Json& answer) {
    if (!member(answer, "data").is_array()) return fail("bad_answer");
    SubtitlePage page{.page = integer_member(answer, "page").value_or(1),
                      .pages = integer_member(answer, "total_pages").value_or(1)};
    for (const Json& entry : array_member(answer, "data"))
        add_files_of(member(entry, "attributes"), page.results);
    std::ranges::stable_partition(page.results, &SubtitleResult::hash_match);
    return page;
}

}  // namespace

net::Task<Result<SubtitlePage>> search_subtitles(SubtitleAccount* account, SubtitleQuery query,
                                                 std::filesystem::path torrents_folder) {
    const std::string source = query.path.value_or("");
    // Again right before the request: the viewer may hide the film while its disk or the keyring is waited
    // for.
    ApiCall search{.path = "/subtitles",
                   .may_be_sent = std::bind_front(check_privacy, source, std::move(torrents_folder))};
    QV_CO_TRY(co_await net::on_pool(search.may_be_sent));
    auto hash = co_await media::in_time(hash_parameter, source);
    QV_CO_TRY(search.query, search_parameters(query, std::move(hash).value_or("")));
    QV_CO_TRY(Json answer, co_await account->call(std::move(search)));
    co_return co_await net::on_pool(parse_subtitle_page, std::move(answer));
}

}  // namespace qv::catalog
