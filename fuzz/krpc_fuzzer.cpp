// A message that is read, and the response to it, are written so that they read back the same.
#include "engine/dht/responder.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

namespace {

void check_round_trip(const dht::Message& message) {
    QV_ASSERT(dht::decode_message(dht::encode_message(message)).value() == message);
}

}  // namespace

void run(std::string_view input) {
    const auto message = dht::decode_message(input);
    if (!message) return;
    check_round_trip(*message);
    if (const auto* query = std::get_if<dht::Query>(&message->kind)) {
        auto state = dht::DhtState::fresh({}, {});
        check_round_trip({dht::respond_to(*query, message->ip.value_or(Endpoint()), state, {})});
    }
}

}  // namespace qv::fuzz
