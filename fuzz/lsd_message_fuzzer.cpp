// Announcements of local service discovery: what was read reads back the same.
#include "engine/torrent/discovery/lsd_message.h"
#include "fuzz/fuzz_target.h"

void qv::fuzz::run(std::string_view input) {
    using qv::engine::LsdMessage;
    const auto message = LsdMessage::parse(input);
    if (message) QV_ASSERT(LsdMessage::parse(message->encode({})) == message);
}
