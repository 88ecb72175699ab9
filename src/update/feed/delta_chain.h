// A delta turns one release into the next, so deltas are of use only when none between is missing.
#pragma once

#include <span>
#include <string_view>

#include "platform/updater.h"

namespace qv::update {

// Whether the update's deltas begin at the installed version and then name, in order, every full release of
// the feed up to the target.
bool deltas_lead_to_target(const platform::Update& update, std::string_view installed_version,
                           std::span<const platform::UpdatePackage> feed);

// The same update by its full package.
inline platform::Update without_deltas(const platform::Update& update) { return {.target = update.target}; }

}  // namespace qv::update
