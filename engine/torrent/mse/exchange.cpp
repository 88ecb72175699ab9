#include "engine/torrent/mse/exchange.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>

#include "base/big_endian.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/mse/dh768.h"
#include "engine/torrent/mse/rc4.h"
#include "net/race.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using net::Stream;
using net::Task;

constexpr std::string_view log_target = mse_log_target;
constexpr std::size_t max_pad = 512;
constexpr std::uint32_t crypto_rc4 = 2;
constexpr auto sniff_window = std::chrono::seconds(2);
constexpr std::array<std::uint8_t, 8> verification_constant{};

std::unexpected<Error> refuse(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

std::unexpected<Error> abort_handshake(std::string text) {
    platform::log_warn(log_target, "{}, aborting handshake", text);
    return refuse(std::move(text));
}

void append(Bytes& out, ByteView bytes) { out.insert(out.end(), bytes.begin(), bytes.end()); }

Bytes random_pad() {
    Bytes pad(platform::random_number<std::uint64_t>() % (max_pad + 1));
    platform::fill_random(pad);
    return pad;
}

Sha1Sum secret_hash(std::string_view label, const DhNumber& secret) {
    return Sha1().update(label).update(secret).finish();
}

// Hides the digest of SKEY, or uncovers it again.
Sha1Sum mask_skey(ByteView digest, const DhNumber& secret) {
    Sha1Sum masked = secret_hash("req3", secret);
    for (std::size_t i = 0; i < masked.size(); ++i) masked[i] ^= digest[i];
    return masked;
}

// "keyA" is what the initiator sends with, "keyB" the responder.
Rc4 stream_cipher(std::string_view label, const DhNumber& secret, const Id160& skey) {
    return Rc4(Sha1().update(label).update(secret).update(skey.bytes).finish());
}

// VC, the crypto field and a pad with its length: how the enciphered part begins in both directions.
Bytes crypto_header() {
    Bytes header(verification_constant.begin(), verification_constant.end());
    append_big_endian<std::uint32_t>(header, crypto_rc4);
    const Bytes pad = random_pad();
    append_big_endian<std::uint16_t>(header, static_cast<std::uint16_t>(pad.size()));
    append(header, pad);
    return header;
}

Task<Result<Bytes>> read_bytes(Stream& stream, std::size_t size) {
    Bytes bytes;
    QV_CO_TRY(co_await read_up_to_size(stream, bytes, size));
    co_return bytes;
}

template <class Number>
Task<Result<Number>> read_number(Stream& stream) {
    QV_CO_TRY(const Bytes bytes, co_await read_bytes(stream, sizeof(Number)));
    co_return read_big_endian<Number>(bytes);
}

// A field behind its 16-bit length.
Task<Result<Bytes>> read_field(Stream& stream, std::string_view name, std::size_t max_size) {
    QV_CO_TRY(const std::size_t size, co_await read_number<std::uint16_t>(stream));
    if (size > max_size) co_return refuse(fmt::format("MSE {} exceeds {} bytes", name, max_size));
    co_return co_await read_bytes(stream, size);
}

Task<Result<DhNumber>> read_public_value(Stream& stream, Bytes sniffed) {
    DhNumber value{};
    QV_CO_TRY(co_await read_up_to_size(stream, sniffed, value.size()));
    std::ranges::copy(sniffed, value.begin());
    co_return value;
}

Task<Result<>> write_public_value(Stream& stream, DhNumber value) {
    const Bytes pad = random_pad();
    co_return co_await stream.write(value, pad);
}

// Skips a pad of unknown length and the pattern that ends it. False when the pad is too long.
Task<Result<bool>> skip_past(Stream& stream, ByteView pattern) {
    Bytes seen;
    for (std::size_t size = pattern.size(); size <= max_pad + pattern.size(); ++size) {
        QV_CO_TRY(co_await read_up_to_size(stream, seen, size));
        if (ByteView(seen).text().ends_with(pattern.text())) co_return true;
    }
    co_return false;
}

// --- The initiator --------------------------------------------------------------------------------

Bytes initiator_request(const DhNumber& secret, const Handshake& ours, Rc4& encipher) {
    Bytes enciphered = crypto_header();
    append_big_endian<std::uint16_t>(enciphered, Handshake::size);
    append(enciphered, ours.encode());
    encipher.apply(enciphered);

    Bytes request;
    append(request, secret_hash("req1", secret));
    append(request, mask_skey(KnownSkey(ours.info_hash).digest, secret));
    append(request, enciphered);
    return request;
}

Task<Result<std::shared_ptr<Stream>>> finish_as_initiator(std::shared_ptr<Stream> stream, DhNumber secret,
                                                          Handshake ours) {
    Rc4 encipher = stream_cipher("keyA", secret, ours.info_hash);
    Rc4 decipher = stream_cipher("keyB", secret, ours.info_hash);
    const Bytes request = initiator_request(secret, ours, encipher);
    QV_CO_TRY(co_await stream->write(request));

    // Enciphering what we expect also moves the key stream past it.
    auto enciphered_constant = verification_constant;
    decipher.apply(enciphered_constant);
    QV_CO_TRY(const bool found, co_await skip_past(*stream, enciphered_constant));
    if (!found) co_return abort_handshake("MSE verification constant not found within PadB");

    const std::shared_ptr<Stream> enciphered =
        std::make_shared<Rc4Stream>(std::move(stream), encipher, decipher);
    QV_CO_TRY(const auto selected, co_await read_number<std::uint32_t>(*enciphered));
    if (selected != crypto_rc4) co_return abort_handshake("MSE responder did not select RC4");
    QV_CO_TRY(co_await read_field(*enciphered, "PadD", max_pad));
    platform::log_trace(log_target, "MSE outgoing handshake complete, RC4 established");
    co_return enciphered;
}

// --- The responder --------------------------------------------------------------------------------

Task<Result<Id160>> read_skey(Stream& stream, DhNumber secret, std::span<const KnownSkey> known_skeys) {
    const Sha1Sum pattern = secret_hash("req1", secret);
    const auto found = co_await skip_past(stream, pattern);
    if (!found) co_return fail(found.error().with_context("disconnected while scanning MSE handshake"));
    if (!*found) co_return refuse(fmt::format("MSE pattern not found within {} pad bytes", max_pad));

    QV_CO_TRY(const Bytes masked, co_await read_bytes(stream, sizeof(Sha1Sum)));
    const auto known = std::ranges::find(known_skeys, mask_skey(masked, secret), &KnownSkey::digest);
    if (known == known_skeys.end()) co_return fail("MSE unknown info hash in SKEY", ErrorKind::not_found);
    co_return known->info_hash;
}

Task<Result<Handshake>> finish_as_responder(Stream& enciphered) {
    QV_CO_TRY(const Bytes constant, co_await read_bytes(enciphered, verification_constant.size()));
    if (!std::ranges::equal(constant, verification_constant)) {
        co_return abort_handshake("MSE invalid verification constant");
    }
    QV_CO_TRY(const auto provided, co_await read_number<std::uint32_t>(enciphered));
    if ((provided & crypto_rc4) == 0) co_return refuse("MSE peer does not offer RC4");
    QV_CO_TRY(co_await read_field(enciphered, "PadC", max_pad));
    QV_CO_TRY(Bytes handshake, co_await read_field(enciphered, "IA length", Handshake::size));

    const Bytes answer = crypto_header();
    QV_CO_TRY(co_await enciphered.write(answer));
    // IA may have held all of the handshake, a part or nothing.
    QV_CO_TRY(co_await read_up_to_size(enciphered, handshake, Handshake::size));
    platform::log_trace(log_target, "MSE incoming handshake complete, RC4 established");
    co_return with_context(Handshake::decode(handshake), "error deserializing MSE handshake");
}

}  // namespace

Task<Result<std::shared_ptr<Stream>>> mse_initiate(std::shared_ptr<Stream> stream, Handshake ours) {
    QV_CO_TRY(const DhKeyPair keys, generate_dh_keypair());
    QV_CO_TRY(co_await write_public_value(*stream, keys.public_value));
    platform::log_trace(log_target, "sent MSE Ya + PadA, probing responder");

    Bytes sniffed;
    const auto plaintext = co_await net::with_timeout(sniff_window, sniff_plaintext_prefix(*stream, sniffed));
    if (!plaintext && !is_deadline(plaintext.error())) co_return fail(plaintext.error());
    if (plaintext.value_or(false)) {
        platform::log_debug(log_target,
                            "peer answered with plaintext BT handshake within sniff window, falling back to "
                            "plaintext redial");
        co_return std::shared_ptr<Stream>();
    }

    const auto remote = co_await read_public_value(*stream, std::move(sniffed));
    if (!remote)
        co_return fail(remote.error().with_context("disconnected waiting for MSE responder public key"));
    QV_CO_TRY(const DhNumber secret, compute_shared_secret(keys, *remote));
    co_return co_await finish_as_initiator(std::move(stream), secret, ours);
}

Task<Result<MseAccepted>> mse_respond(std::shared_ptr<Stream> stream, Bytes sniffed,
                                      std::span<const KnownSkey> known_skeys) {
    QV_CO_TRY(const DhNumber remote, co_await read_public_value(*stream, std::move(sniffed)));
    QV_CO_TRY(const DhKeyPair keys, generate_dh_keypair());
    QV_CO_TRY(const DhNumber secret, compute_shared_secret(keys, remote));
    QV_CO_TRY(co_await write_public_value(*stream, keys.public_value));
    QV_CO_TRY(const Id160 skey, co_await read_skey(*stream, secret, known_skeys));

    MseAccepted accepted;
    accepted.stream = std::make_shared<Rc4Stream>(std::move(stream), stream_cipher("keyB", secret, skey),
                                                  stream_cipher("keyA", secret, skey));
    QV_CO_TRY(accepted.handshake, co_await finish_as_responder(*accepted.stream));
    if (accepted.handshake.info_hash != skey) co_return refuse("MSE handshake info hash does not match SKEY");
    co_return accepted;
}

Task<Result<bool>> sniff_plaintext_prefix(Stream& stream, Bytes& sniffed) {
    for (const char expected : Handshake::prefix) {
        QV_CO_TRY(const auto byte, co_await read_number<std::uint8_t>(stream));
        sniffed.push_back(byte);
        if (byte != static_cast<std::uint8_t>(expected)) co_return false;
    }
    co_return true;
}

Task<Result<>> read_up_to_size(Stream& stream, Bytes& bytes, std::size_t size) {
    const std::size_t held = bytes.size();
    bytes.resize(size);
    const Result<> read = co_await net::read_exactly(stream, std::span(bytes).subspan(held));
    if (!read && read.error().kind() == ErrorKind::unexpected_end)
        co_return fail("early eof", ErrorKind::unexpected_end);
    co_return read;
}

}  // namespace qv::engine
