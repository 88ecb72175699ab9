// The input is the catalogue's index. A digest that is read from it is in its one normal form.
#include "fuzz/fuzz_target.h"
#include "src/plugins/index/fetcher.h"
#include "src/plugins/index/signed_index.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const auto index = plugins::read_index(input);
    if (!index) return;
    for (const plugins::IndexEntry& entry : index->plugins) {
        const auto digest = plugins::parse_sha256_digest(entry.hash);
        QV_ASSERT(!digest ||
                  (digest->size() == 64 && plugins::parse_sha256_digest("sha256:" + *digest) == digest));
    }
}

}  // namespace qv::fuzz
