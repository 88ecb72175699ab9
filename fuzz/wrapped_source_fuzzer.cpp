// Sources inside of sources: what unwrapping yields is linear in the text. Only a disc, at each of the eight
// depths, names its path twice.
#include "fuzz/fuzz_target.h"
#include "src/media/wrapped_sources.h"

void qv::fuzz::run(std::string_view input) {
    const auto sources = media::wrapped_sources(input);
    if (!sources) return;
    std::size_t total = 0;
    for (const std::string& source : *sources) {
        QV_ASSERT(!source.empty());
        total += source.size();
    }
    QV_ASSERT(total <= 9 * input.size());
}
