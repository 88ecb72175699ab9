// "session.json": what was read can be written, and reads back the same.
#include "engine/torrent/session_persistence/session_database.h"
#include "fuzz/fuzz_target.h"

void qv::fuzz::run(std::string_view input) {
    using namespace qv::engine;
    const auto database = parse_session_database(input);
    if (!database) return;
    const auto written = serialize_session_database(*database);
    QV_ASSERT(written.has_value());
    QV_ASSERT(parse_session_database(*written).value() == *database);
}
