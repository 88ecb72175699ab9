// The input is the plugins' state file. What is written reads back, and no record upsets the reach.
#include "fuzz/fuzz_target.h"
#include "src/plugins/disk/reach.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const auto state = parse_json(input);
    const auto read = plugins::read_state(state.value_or(Json()));
    if (!read) return;
    const std::string written = plugins::write_state(*read);
    QV_ASSERT(plugins::write_state(plugins::read_state(parse_json(written).value()).value()) == written);
    for (const auto& [id, record] : read->plugins) {
        const auto patterns = plugins::fetch_pattern_texts(plugins::plugin_reach(record));
        QV_ASSERT(patterns.empty() || record.holds(plugins::Permission::net));
    }
}

}  // namespace qv::fuzz
