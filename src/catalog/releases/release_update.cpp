#include "src/catalog/releases/release_update.h"

#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "src/catalog/releases/title_rules.h"

namespace qv::catalog {

namespace {

constexpr std::size_t min_words = 3;
constexpr double min_shared_fraction = 0.6;  // of the shorter title's words

using WordSet = std::unordered_set<std::string>;

WordSet word_set(std::string_view title) {
    const std::string lower = lower_case(title);
    WordSet words;
    for (TitleToken& token : tokenize_title(lower)) {
        if (count_characters(token.word) >= 2) words.insert(std::move(token.word));
    }
    return words;
}

bool share_most_words(const WordSet& a, const WordSet& b) {
    if (a.size() > b.size()) return share_most_words(b, a);
    if (a.size() < min_words) return false;
    const auto shared = std::ranges::count_if(a, [&](const std::string& word) { return b.contains(word); });
    return static_cast<double>(shared) / static_cast<double>(a.size()) >= min_shared_fraction;
}

}  // namespace

std::optional<CatalogRelease> find_release_update(std::span<const CatalogRelease> releases,
                                                  const Known& known) {
    const std::string hash = lower_case(known.hash);
    const std::string page(trim(known.url.value_or("")));
    const WordSet words = word_set(known.name.value_or(""));

    std::optional<CatalogRelease> newest;
    for (const CatalogRelease& release : releases) {
        if (release.magnet.empty() || release_link_key(release.magnet) == hash) continue;
        if (release.url == page) {
            if (page.empty()) continue;
            return release;
        }
        if (release.quality <= 0 || release.quality != known.quality) continue;
        if (newest && release.created <= newest->created) continue;
        if (share_most_words(word_set(release.title), words)) newest = release;
    }
    return newest;
}

}  // namespace qv::catalog
