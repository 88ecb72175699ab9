#include "src/catalog/releases/release_search.h"

#include <algorithm>
#include <tuple>
#include <unordered_set>

#include "base/text.h"
#include "net/on_pool.h"
#include "net/race.h"
#include "src/catalog/releases/indexer.h"
#include "src/catalog/releases/title_rules.h"

namespace qv::catalog {

namespace {

constexpr std::size_t max_releases = 120;

using Answers = std::vector<std::vector<ReleaseCandidate>>;

// The original title, then the title where that is another.
struct SearchTexts {
    std::vector<std::string> texts;
    std::vector<std::string> normal_forms;
};

SearchTexts search_texts(const ReleaseQuery& query) {
    SearchTexts search;
    for (const std::string& title : {query.original_title.value_or(""), query.title}) {
        if (trim(title).empty()) continue;
        std::string normal = normalize_title_for_match(title);
        if (!search.normal_forms.empty() && search.normal_forms.front() == normal) continue;
        search.texts.emplace_back(trim(title));
        search.normal_forms.push_back(std::move(normal));
    }
    return search;
}

net::Task<Result<Answers>> ask_indexer(ServiceClient client, IndexerTarget target,
                                       std::vector<std::string> texts) {
    Answers answers;
    if (texts.size() == 1) {
        QV_CO_TRY(auto only, co_await query_indexer(client, target, texts[0]));
        answers.push_back(std::move(only));
        co_return answers;
    }
    auto both =
        co_await net::join(query_indexer(client, target, texts[0]), query_indexer(client, target, texts[1]));
    auto& [first, second] = both;
    if (!first && !second) co_return fail(first.error());
    if (first) answers.push_back(*std::move(first));
    if (second) answers.push_back(*std::move(second));
    co_return answers;
}

// Sites disagree about a year by one, and later seasons come out in later years.
bool fits_year(const ReleaseCandidate& candidate, const ReleaseQuery& query) {
    if (!query.year || candidate.years.empty()) return true;
    return std::ranges::any_of(candidate.years, [&](std::int64_t year) {
        const std::int64_t later = year - *query.year;
        return later >= -1 && (later <= 1 || query.season >= 2);
    });
}

bool fits_season(const CatalogRelease& release, const ReleaseQuery& query) {
    return !query.season || release.seasons.empty() ||
           std::ranges::find(release.seasons, *query.season) != release.seasons.end();
}

// Greater is better: whether it has seeders, its quality, whether it is HDR, its seeders, its size.
using Rank = std::tuple<bool, std::int64_t, bool, std::int64_t, std::uint64_t>;

Rank rank_of(const CatalogRelease& release) {
    const std::string_view type = trim(release.video_type);
    const bool hdr = !type.empty() && !equals_ignoring_ascii_case(type, "sdr");
    return {release.seeders > 0, release.quality, hdr, release.seeders, release.size};
}

// The rank is worked out once: that reads a text of any length.
struct RankedRelease {
    Rank rank;
    const CatalogRelease* release;
};

std::vector<CatalogRelease> select_releases(const Answers& answers, const ReleaseQuery& query,
                                            const std::vector<std::string>& normal_forms) {
    const auto is_wanted = [&](const TitlePrefixes& titles) { return matches_title(titles, normal_forms); };
    std::vector<RankedRelease> kept;
    std::unordered_set<std::string> seen;
    for (const auto& answer : answers) {
        if (kept.size() >= max_releases) break;
        for (const ReleaseCandidate& candidate : answer) {
            const CatalogRelease& release = candidate.release;
            if (!std::ranges::any_of(candidate.titles, is_wanted)) continue;
            if (!fits_year(candidate, query) || !fits_season(release, query)) continue;
            const auto key = release.magnet.empty() ? release.torrent : release_link_key(release.magnet);
            if (seen.insert(key).second) kept.push_back({rank_of(release), &release});
        }
    }
    std::ranges::stable_sort(kept, std::greater(), &RankedRelease::rank);
    if (kept.size() > max_releases) kept.resize(max_releases);
    std::vector<CatalogRelease> best;
    for (const RankedRelease& ranked : kept) best.push_back(*ranked.release);
    return best;
}

}  // namespace

net::Task<Result<std::vector<CatalogRelease>>> search_releases(ServiceClient client, ReleaseQuery query) {
    QV_CO_TRY(const IndexerTarget target, indexer_target(query.base, query.key.value_or("")));
    const SearchTexts search = search_texts(query);
    if (search.texts.empty()) co_return fail("no_query");
    QV_CO_TRY(Answers answers, co_await ask_indexer(std::move(client), target, search.texts));
    co_return co_await net::on_pool(select_releases, std::move(answers), std::move(query),
                                    search.normal_forms);
}

}  // namespace qv::catalog
