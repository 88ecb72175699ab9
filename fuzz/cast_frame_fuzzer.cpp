// The body of a CASTV2 frame: what was read reads back the same, and a session survives it in every phase.
#include "base/assert.h"
#include "fuzz/fuzz_target.h"
#include "src/cast/castv2/sender_protocol.h"

void qv::fuzz::run(std::string_view input) {
    using namespace qv::cast;
    auto message = decode_cast_message(input);
    if (!message) return;

    const net::Clock::time_point now;
    SenderProtocol protocol(std::make_shared<platform::Locked<CastStatus>>(), now);
    protocol.on_message(*message, now);
    protocol.on_message({std::string(receiver_namespace), "", "",
                         R"({"type":"RECEIVER_STATUS","status":{"applications":[
                             {"appId":"CC1AD845","sessionId":"s","transportId":"t"}]}})"},
                        now);
    protocol.on_command(Load(), now);
    protocol.on_message(*message, now);
    QV_ASSERT(mask_item_ids(message->payload_utf8).empty() == message->payload_utf8.empty());

    const Bytes frame =
        encode_cast_message(message->destination_id, message->name_space, message->payload_utf8);
    message->source_id = "sender-0";
    QV_ASSERT(decode_cast_message(std::span(frame).subspan(frame_prefix_size)) == message);
}
