#include <gtest/gtest.h>

#include "base/big_endian.h"
#include "engine/torrent/mse/dh768.h"
#include "engine/torrent/mse/exchange.h"
#include "engine/torrent/mse/rc4.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "tests/engine/torrent/memory_stream.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using test::failure_of;

TEST(Mse, Rc4BeginsAtByte1024OfTheKeyStream) {
    Bytes bytes(8);
    Rc4(Bytes{1, 2, 3, 4, 5}).apply(bytes);
    EXPECT_EQ(hex(bytes), "30abbcc7c20b0160");  // RFC 6229
}

TEST(Mse, RefusesDegenerateKeys) {
    const DhKeyPair keys = generate_dh_keypair().value();
    const auto accepts = [&](DhNumber value, int change) {
        value.back() = static_cast<std::uint8_t>(value.back() + change);
        return compute_shared_secret(keys, value).has_value();
    };
    EXPECT_TRUE(accepts({}, 2) && accepts(dh_prime(), -2));
    EXPECT_FALSE(accepts({}, 0) || accepts({}, 1));
    EXPECT_FALSE(accepts(dh_prime(), -1) || accepts(dh_prime(), 0) || accepts(dh_prime(), 1));
}

const Id160 torrent{{7}};

// An initiator that can say what ours never would.
struct Initiator {
    std::size_t pad_a = 0;
    Id160 skey = torrent;
    std::uint8_t constant = 0;
    std::uint32_t provide = 3;
    std::uint16_t pad_c = 0;
    std::uint16_t initial_payload = Handshake::size;
    Id160 info_hash = torrent;
};

std::string outcome_for(const Initiator& initiator) {
    const net::TestRuntime runtime;
    const auto [ours, theirs] = test::connected_streams();
    const std::vector known{KnownSkey(Id160{{6}}), KnownSkey(torrent)};
    const auto responder = net::spawn(mse_respond(ours, Bytes(), known));

    const DhKeyPair keys = generate_dh_keypair().value();
    theirs->send(keys.public_value);
    theirs->send(Bytes(initiator.pad_a));
    DhNumber remote{};
    net::block_on(net::read_exactly(*theirs, remote)).value();
    const DhNumber secret = compute_shared_secret(keys, remote).value();
    theirs->send(Sha1().update("req1").update(secret).finish());
    Sha1Sum masked = Sha1().update("req3").update(secret).finish();
    for (std::size_t i = 0; i < masked.size(); ++i) masked[i] ^= KnownSkey(initiator.skey).digest[i];
    theirs->send(masked);

    Bytes request(8, initiator.constant);
    append_big_endian<std::uint32_t>(request, initiator.provide);
    append_big_endian<std::uint16_t>(request, initiator.pad_c);
    request.resize(request.size() + initiator.pad_c);
    append_big_endian<std::uint16_t>(request, initiator.initial_payload);
    for (const std::uint8_t byte : Handshake::ours(initiator.info_hash, Id160()).encode())
        request.push_back(byte);
    request.push_back('!');
    Rc4(Sha1().update("keyA").update(secret).update(initiator.skey.bytes).finish()).apply(request);
    theirs->send(request);

    const auto accepted = net::block_on(responder.result()).value();
    if (!accepted) return failure_of(accepted);
    Bytes next(1);
    net::block_on(net::read_exactly(*accepted->stream, next)).value();
    return "accepted" + std::string(ByteView(next).text());
}

TEST(Mse, TheResponderChecksEveryField) {
    const std::pair<Initiator, std::string> cases[] = {
        {{.pad_a = 512, .pad_c = 512}, "accepted!"},
        {{.initial_payload = 0}, "accepted!"},
        {{.initial_payload = 20}, "accepted!"},
        {{.pad_a = 513}, "MSE pattern not found within 512 pad bytes"},
        {{.skey = Id160{{8}}}, "MSE unknown info hash in SKEY"},
        {{.constant = 1}, "MSE invalid verification constant"},
        {{.provide = 1}, "MSE peer does not offer RC4"},
        {{.pad_c = 513}, "MSE PadC exceeds 512 bytes"},
        {{.initial_payload = 69}, "MSE IA length exceeds 68 bytes"},
        {{.info_hash = Id160{{6}}}, "MSE handshake info hash does not match SKEY"},
    };
    for (const auto& [initiator, outcome] : cases) EXPECT_EQ(outcome_for(initiator), outcome);
}

}  // namespace
}  // namespace qv::engine
