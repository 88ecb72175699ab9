// The input is a release's title, an indexer's answer and an NFO file. A release is found under each of its
// own titles.
#include <algorithm>

#include "fuzz/fuzz_target.h"
#include "src/catalog/covers/nfo.h"
#include "src/catalog/releases/indexer_answers.h"
#include "src/catalog/releases/title_rules.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const catalog::TitleFacts facts = catalog::read_release_title(input);
    QV_ASSERT(std::ranges::is_sorted(facts.seasons));
    for (const catalog::TitlePrefixes& titles : facts.titles) {
        const std::size_t end = titles.ends.at(titles.ends.size() / 2);
        const std::string normal[] = {catalog::normalize_title_for_match(titles.text.substr(0, end))};
        QV_ASSERT(catalog::matches_title(titles, normal));
    }

    const Bytes body(input.begin(), input.end());
    for (const auto& answer :
         {catalog::parse_torznab_answer(200, body), catalog::parse_json_indexer_answer(body)}) {
        if (!answer) continue;
        for (const auto& candidate : *answer) {
            QV_ASSERT(!candidate.release.magnet.empty() || !candidate.release.torrent.empty());
        }
    }

    const auto match = catalog::parse_nfo(input, "db.test");
    QV_ASSERT(!match || match->id > 0);
}

}  // namespace qv::fuzz
