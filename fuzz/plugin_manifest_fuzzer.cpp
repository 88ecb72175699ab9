// The input is a manifest. What may be published may also be developed, and its id stays one plain name.
#include <filesystem>

#include "fuzz/fuzz_target.h"
#include "src/plugins/package/manifest.h"
#include "src/plugins/package/value_rules.h"

namespace qv::fuzz {

void run(std::string_view input) {
    plugins::check_icon_png(input);
    const auto developed = plugins::validate_manifest(input, plugins::HostRules::developer);
    QV_ASSERT(developed || !plugins::validate_manifest(input, plugins::HostRules::published));
    if (!developed) return;
    QV_ASSERT(std::filesystem::path(developed->id).filename() == developed->id &&
              !developed->id.starts_with('.'));
}

}  // namespace qv::fuzz
