#include "src/cast/castv2/channel.h"

#include <fmt/core.h>

#include <array>

#include "base/big_endian.h"
#include "base/json_members.h"
#include "net/race.h"
#include "net/tcp.h"
#include "net/tls.h"
#include "platform/log.h"
#include "src/cast/castv2/payloads.h"

namespace qv::cast {

using net::Task;

namespace {

constexpr std::chrono::seconds connect_timeout{6};
constexpr std::chrono::seconds probe_timeout{6};
// A receiver that takes no more bytes must not hold its session for ever.
constexpr std::chrono::seconds send_timeout{15};

Error unreachable(const Error& error) {
    if (error.kind() == ErrorKind::timed_out) return Error("unreachable", ErrorKind::timed_out);
    return error.with_context("unreachable");
}

Result<net::TlsClient> make_tls_client() {
    const auto accept_device_cert = [](ByteView) { return Result<>(); };
    return with_context(
        net::TlsClient::create(
            {.check = accept_device_cert,
             .signature_schemes = {"ecdsa_secp384r1_sha384", "ecdsa_secp256r1_sha256", "ed25519",
                                   "rsa_pss_rsae_sha512", "rsa_pss_rsae_sha384", "rsa_pss_rsae_sha256",
                                   "rsa_pkcs1_sha512", "rsa_pkcs1_sha384", "rsa_pkcs1_sha256"}}),
        "tls");
}

Task<Result<std::uint32_t>> read_frame_length(net::Stream& stream) {
    std::array<std::uint8_t, frame_prefix_size> prefix{};
    const auto read = co_await net::read_exactly(stream, prefix);
    if (!read) co_return fail("connection closed");
    co_return read_big_endian<std::uint32_t>(prefix);
}

Task<Result<Bytes>> read_frame_body(net::Stream& stream, std::uint32_t length) {
    if (length > max_frame_body) co_return fail("oversized frame", ErrorKind::too_large);
    Bytes body(length);
    const auto read = co_await net::read_exactly(stream, body);
    if (!read) co_return fail("connection closed mid-frame");
    co_return body;
}

Task<Result<Json>> read_receiver_status(net::Stream& stream) {
    for (;;) {
        QV_CO_TRY(const std::uint32_t length, co_await read_frame_length(stream));
        QV_CO_TRY(const Bytes body, co_await read_frame_body(stream, length));
        const auto message = decode_cast_message(body);
        if (!message) continue;
        const Json payload = parse_payload(message->payload_utf8);
        if (member_text(payload, "type") == "RECEIVER_STATUS") co_return member(payload, "status");
    }
}

}  // namespace

Task<Result<std::shared_ptr<net::Stream>>> open_cast_tls(Endpoint receiver) {
    auto plain = co_await net::with_timeout(connect_timeout, net::TcpStream::connect(receiver));
    if (!plain) co_return fail(unreachable(plain.error()));
    QV_CO_TRY(const auto tls, make_tls_client());
    auto handshake =
        tls.connect(std::make_unique<net::TcpStream>(*std::move(plain)), receiver.address.text());
    auto secure = co_await net::with_timeout(connect_timeout, std::move(handshake));
    if (!secure) co_return fail(unreachable(secure.error()));
    co_return std::shared_ptr<net::Stream>(*std::move(secure));
}

Task<> read_cast_frames(std::shared_ptr<net::Stream> stream, net::Sender<CastMessage> frames) {
    for (bool wanted = true; wanted;) {
        const auto length = co_await read_frame_length(*stream);
        if (!length) co_return;
        const auto body = co_await read_frame_body(*stream, *length);
        if (!body) {
            if (body.error().kind() == ErrorKind::too_large) {
                platform::log_line("[cast] oversized frame ({} bytes), closing", *length);
            }
            co_return;
        }
        auto message = decode_cast_message(*body);
        if (!message) {
            platform::log_line("[cast] undecodable frame, closing");
            co_return;
        }
        wanted = co_await frames.send(*std::move(message));
    }
}

Task<Result<>> write_cast_message(net::Stream& stream, std::string_view name_space,
                                  std::string_view destination, JsonObject payload) {
    const std::string text = write_json(std::move(payload));
    if (platform::debug_log_enabled() && name_space != heartbeat_namespace) {
        platform::log_line("[cast] -> {} {}", name_space, mask_item_ids(text));
    }
    const Bytes frame = encode_cast_message(destination, name_space, text);
    auto written = co_await net::with_timeout(send_timeout, stream.write(frame));
    co_return with_context(std::move(written), "send");
}

Task<Result<std::string>> probe_cast_receiver(Endpoint receiver) {
    QV_CO_TRY(const auto stream, co_await open_cast_tls(receiver));
    QV_CO_TRY(co_await write_cast_message(*stream, connection_namespace, platform_destination,
                                          plain_payload("CONNECT")));
    QV_CO_TRY(co_await write_cast_message(*stream, receiver_namespace, platform_destination,
                                          request_payload("GET_STATUS", 1)));
    const auto status = co_await net::with_timeout(probe_timeout, read_receiver_status(*stream));
    if (!status && status.error().kind() == ErrorKind::timed_out) {
        co_return fail("no RECEIVER_STATUS within 6 s", ErrorKind::timed_out);
    }
    if (!status) co_return fail(status.error());

    const Json& control = member(member(*status, "volume"), "controlType");
    const Json& applications = member(*status, "applications");
    co_return fmt::format("volume={} apps={}",
                          control.is_text() ? std::string_view(control.text()) : "not reported",
                          applications.is_array() ? applications.array().size() : 0);
}

}  // namespace qv::cast
