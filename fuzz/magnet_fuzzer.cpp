// The input is a magnet link. What is written reads back.
#include "engine/torrent/formats/magnet.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const auto magnet = engine::Magnet::parse(input);
    if (!magnet || !magnet->info_hash) return;
    // A long range is written index by index, which may pass the size limit of a link.
    if (magnet->select_only && magnet->select_only->size() > 1000) return;
    QV_ASSERT(engine::Magnet::parse(magnet->text()).value() == *magnet);
}

}  // namespace qv::fuzz
