// Sources inside of sources: unwrapping never yields more text than there was.
#include "fuzz/fuzz_target.h"
#include "src/media/wrapped_sources.h"

void qv::fuzz::run(std::string_view input) {
    std::size_t total = 0;
    for (const std::string& source : media::wrapped_sources(input)) {
        QV_ASSERT(!source.empty());
        total += source.size();
    }
    QV_ASSERT(total <= input.size());
}
