#include "src/update/feed/delta_chain.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/semantic_version.h"

namespace qv::update {

namespace {

// Two builds of one version are two releases: the build metadata is compared last.
using Release = std::pair<SemanticVersion, std::string>;

std::optional<Release> release_of(std::string_view text) {
    const auto version = SemanticVersion::parse(text);
    if (!version) return std::nullopt;
    return Release(*version, version->build);
}

}  // namespace

bool deltas_lead_to_target(const platform::Update& update, std::string_view installed_version,
                           std::span<const platform::UpdatePackage> feed) {
    const auto installed = release_of(installed_version);
    const auto target = release_of(update.target.version);
    if (!installed || !target || *target < *installed) return false;
    if (!update.base || release_of(update.base->version) != installed) return false;

    std::set<Release> releases;
    for (const platform::UpdatePackage& entry : feed) {
        if (auto release = release_of(entry.version); release && entry.is_full()) releases.insert(*release);
    }
    const auto first = releases.find(*installed);
    return first != releases.end() &&
           std::equal(std::next(first), releases.upper_bound(*target), update.deltas.begin(),
                      update.deltas.end(), [](const Release& release, const platform::UpdatePackage& delta) {
                          return release_of(delta.version) == release;
                      });
}

}  // namespace qv::update
