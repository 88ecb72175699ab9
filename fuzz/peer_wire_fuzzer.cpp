// The input is what a peer sends. Its messages are the same wherever they lie in the receive ring, and the
// encryption handshake survives it in both roles.
#include <chrono>
#include <string>
#include <vector>

#include "engine/torrent/mse/exchange.h"
#include "engine/torrent/wire/codec.h"
#include "engine/torrent/wire/read_buf.h"
#include "fuzz/fuzz_target.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "tests/engine/torrent/memory_stream.h"

namespace qv::fuzz {

namespace {

using namespace engine;

std::shared_ptr<net::Stream> stream_of(ByteView first, ByteView second) {
    const auto [ours, theirs] = test::connected_streams();
    theirs->send(first);
    theirs->send(second);
    return ours;
}

// Every message of the input, encoded again, when it begins `ring_offset` bytes into the ring.
net::Task<Bytes> reencode(std::string_view input, std::size_t ring_offset) {
    constexpr std::size_t filler_header = 5;
    const Bytes filler_bits(ring_offset - filler_header);
    Bytes filler;
    encode_message(message::Bitfield{filler_bits}, message::our_extension_ids, filler).value();
    const auto stream = stream_of(filler, input);

    ReadBuf buffer;
    buffer.allow_bitfield_of(2 * ReadBuf::capacity);
    Bytes encoded;
    for (bool is_filler = true;; is_filler = false) {
        const auto next = co_await buffer.read_message(*stream, std::chrono::seconds(1));
        if (!next) co_return encoded;
        if (is_filler || std::holds_alternative<message::Unknown>(*next)) continue;
        QV_ASSERT(!describe(*next).empty());
        encode_message(*next, message::our_extension_ids, encoded).value();
    }
}

}  // namespace

void run(std::string_view input) {
    static const auto& runtime = *new net::TestRuntime;
    static_cast<void>(runtime);  // only its presence matters

    const std::size_t before_wrap = input.size() / 2 % 1024;
    QV_ASSERT(net::block_on(reencode(input, 5)) ==
              net::block_on(reencode(input, ReadBuf::capacity - before_wrap)));

    // The key agreement is slow, so only inputs that ask for it get there.
    if (!input.starts_with("MSE")) return;
    const std::vector known{KnownSkey(Id160())};
    QV_ASSERT(!net::block_on(mse_respond(stream_of(input, ByteView()), Bytes(), known)));
    QV_ASSERT(!net::block_on(mse_initiate(stream_of(input, ByteView()), Handshake())));
}

}  // namespace qv::fuzz
