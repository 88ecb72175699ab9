// Block and allow lists: the result does not depend on how the bytes are cut.
#include <algorithm>

#include "engine/torrent/ip_ranges/ip_list_reader.h"
#include "fuzz/fuzz_target.h"

namespace {

qv::Result<qv::engine::IpRangeSet> read_in_parts(qv::ByteView bytes, std::size_t part_size) {
    qv::engine::IpListReader reader;
    while (!bytes.empty()) {
        const qv::ByteView part = bytes.first(std::min(part_size, bytes.size()));
        QV_TRY(reader.feed(part));
        bytes = bytes.subspan(part.size());
    }
    return reader.finish();
}

}  // namespace

void qv::fuzz::run(std::string_view input) {
    const auto whole = read_in_parts(input, input.size());
    const auto cut = read_in_parts(input, 1 + input.size() % 7);
    QV_ASSERT(whole.has_value() == cut.has_value());
    if (whole) QV_ASSERT(whole->size() == cut->size());
}
