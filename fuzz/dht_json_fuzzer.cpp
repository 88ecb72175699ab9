// A state that is read can be used, and is still one that may be read after it has changed.
#include "engine/dht/dht_state.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

void run(std::string_view input) {
    auto stored = dht::read_dht_json(input, {});
    if (!stored) return;
    dht::RoutingTable& table = stored->state.table_v4;
    for (unsigned bit = 0; bit < Id160::bit_count; bit += 13) {
        Id160 id = table.id();
        id.set_bit(bit, !id.bit(bit));
        table.add_node({id, Endpoint()}, {});
    }
    QV_ASSERT(table.closest_to({}, {}).size() == std::min(table.tree().size, dht::bucket_size));
    const std::string text = dht::write_dht_json(*stored, {});
    QV_ASSERT(dht::write_dht_json(dht::read_dht_json(text, {}).value(), {}) == text);
}

}  // namespace qv::fuzz
