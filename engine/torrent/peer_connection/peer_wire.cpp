#include "engine/torrent/peer_connection/peer_wire.h"

#include <algorithm>
#include <utility>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/wire/codec.h"
#include "engine/torrent/wire/timed_write.h"
#include "net/blocking.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using net::Task;
using platform::log_trace;

constexpr std::string_view log_target = peer_connection_log_target;

// The writer takes waiting requests until it holds so much.
constexpr std::size_t max_outgoing_bytes = 4 * chunk_size;
// One read can bring thousands of tiny messages. After so many the reader lets other tasks run.
constexpr unsigned messages_per_turn = 128;

}  // namespace

PeerWire::PeerWire(PeerConnection connection, std::shared_ptr<net::Stream> stream, ReadBuf read_buf,
                   net::Receiver<WriterRequest> requests, HaveListener haves)
    : connection_(std::move(connection)),
      handler_(*connection_.handler),
      stream_(std::move(stream)),
      read_buf_(std::move(read_buf)),
      received_blocks_(connection_.handler, connection_.disk_permits),
      requests_(std::move(requests)),
      haves_(std::move(haves)) {
    read_buf_.allow_bitfield_of(handler_.max_bitfield_bytes());
}

Task<Result<>> PeerWire::manage_peer_connection(bool supports_extended) {
    if (supports_extended) QV_CO_TRY(co_await send_extended_handshake());
    const auto first = co_await net::race(read_and_write(), store_blocks());
    co_return std::visit(std::identity(), first);
}

Task<Result<>> PeerWire::read_and_write() {
    const auto first = co_await net::race(run_reader(), run_writer());
    const Result<> end = std::visit(std::identity(), first);
    log_trace(log_target, "{} finished with error: {} addr={}", first.index() == 0 ? "reader" : "writer",
              end.error().message(), connection_.peer.text());
    co_await received_blocks_.flush();
    co_return end;
}

Task<Result<>> PeerWire::store_blocks() {
    const Result<> end = co_await received_blocks_.run();
    co_return with_context(end, "on_received_piece");
}

void PeerWire::trace(std::string_view event, const Message& message) const {
    if (!platform::log_enabled(platform::LogLevel::trace, log_target)) return;
    log_trace(log_target, "{}: {} addr={}", event, describe(message), connection_.peer.text());
}

// --- The reader -----------------------------------------------------------------------------------

Task<Result<>> PeerWire::run_reader() {
    for (unsigned count = 1;; ++count) {
        QV_CO_TRY(const Message message, co_await read_message());
        trace("received", message);
        QV_CO_TRY(co_await receive(message));
        if (count % messages_per_turn == 0) co_await net::yield_now();
    }
}

Task<Result<Message>> PeerWire::read_message() {
    const auto timeout = connection_.options.read_write_timeout;
    if (!handler_.may_be_silent()) co_return co_await read_buf_.read_message(*stream_, timeout);
    const auto longest = std::max(timeout, connection_.options.idle_read_timeout);
    auto first =
        co_await net::race(read_buf_.read_message(*stream_, longest), wait_while_silence_is_allowed());
    if (first.index() == 1) co_return fail_timeout("reading");
    co_return std::get<0>(std::move(first));
}

// What was requested meanwhile gets the time for an answer, and a peer that wants a place the time to leave.
Task<> PeerWire::wait_while_silence_is_allowed() {
    do {
        while (handler_.may_be_silent()) co_await net::sleep_for(connection_.options.read_write_timeout);
        co_await net::sleep_for(connection_.options.read_write_timeout);
    } while (handler_.may_be_silent());
}

Task<Result<>> PeerWire::receive(const Message& message) {
    if (const auto* block = std::get_if<message::Piece>(&message)) {
        const auto chunk = handler_.on_received_piece(*block);
        if (!chunk) co_return fail(chunk.error().with_context("on_received_piece"));
        if (*chunk) co_await received_blocks_.add(**chunk, *block);
        co_return Result<>();
    }
    if (const auto* handshake = std::get_if<message::ExtendedHandshake>(&message)) {
        peer_extension_ids_ = handshake->ids;
        co_return handler_.on_extended_handshake(*handshake);
    }
    if (std::holds_alternative<message::Request>(message) ||
        std::holds_alternative<message::MetadataRequest>(message)) {
        if (++unanswered_requests_ > max_unanswered_requests) {
            co_return fail("the peer has too many open requests", ErrorKind::too_large);
        }
    }
    // A Choke takes the peer's pieces away from it, after which its blocks would be thrown away.
    if (std::holds_alternative<message::Choke>(message)) co_await received_blocks_.flush();
    co_return handler_.on_message(message);
}

// --- The writer -----------------------------------------------------------------------------------

Task<Result<>> PeerWire::run_writer() {
    QV_CO_TRY(co_await send_bitfield());
    WriterRequest request = message::Unchoke{};
    for (;;) {
        // What came before a request that ends the connection is still sent.
        const Result<> appended = append_waiting_requests(request);
        if (!uploads_.empty()) QV_CO_TRY(co_await read_uploads());
        QV_CO_TRY(co_await send_outgoing("writing"));
        QV_CO_TRY(appended);
        QV_CO_TRY(request, co_await next_request());
    }
}

Task<Result<>> PeerWire::send_extended_handshake() {
    message::ExtendedHandshake handshake;
    handshake.ids = message::our_extension_ids;
    handshake.client = connection_.client_name;
    handshake.metadata_size = handler_.metadata_size();
    handshake.your_ip = connection_.peer.address;
    QV_CO_TRY(append(std::move(handshake)));
    co_return co_await send_outgoing("writing extended handshake");
}

Task<Result<>> PeerWire::send_bitfield() {
    QV_CO_TRY(const auto bitfield, handler_.bitfield_to_send());
    if (bitfield) QV_CO_TRY(append(message::Bitfield{*bitfield}));
    co_return co_await send_outgoing("writing bitfield");
}

// Waits for a queued request, a piece to announce, or the time for a keep-alive.
Task<Result<WriterRequest>> PeerWire::next_request() {
    for (;;) {
        auto event = co_await net::race(requests_.receive(), next_have(),
                                        net::sleep_for(connection_.options.keep_alive_interval));
        if (auto* queued = std::get_if<0>(&event)) {
            if (!*queued) co_return fail(EngineError::torrent_is_not_live);
            co_return std::move(**queued);
        }
        const auto* piece = std::get_if<1>(&event);
        if (piece == nullptr) co_return message::KeepAlive{};
        if (handler_.should_send_have(*piece)) co_return message::Have{*piece};
    }
}

// Without a broadcast, or after its end, this waits for ever.
Task<std::uint32_t> PeerWire::next_have() {
    for (;;) {
        if (!haves_) co_await std::suspend_always();
        const auto piece = co_await haves_->receive();
        if (piece) co_return *piece;
        platform::log_debug(log_target, "broadcast channel closed, will not poll it anymore");
        haves_.reset();
    }
}

Result<> PeerWire::append_waiting_requests(const WriterRequest& first) {
    QV_TRY(append(first));
    while (outgoing_.size() < max_outgoing_bytes) {
        const auto next = requests_.try_receive();
        if (!next) break;
        QV_TRY(append(*next));
    }
    return {};
}

Result<> PeerWire::append(const WriterRequest& request) {
    if (const auto* disconnect = std::get_if<Disconnect>(&request)) {
        log_trace(log_target, "disconnect requested, closing writer");
        if (disconnect->reason) return fail(EngineError::disconnect_with_source, *disconnect->reason);
        return fail(EngineError::disconnect);
    }
    if (const auto* read = std::get_if<ReadChunkRequest>(&request)) {
        --unanswered_requests_;
        uploads_.push_back({read->chunk, append_piece_message(read->chunk, outgoing_)});
        return {};
    }
    const auto& message = std::get<Message>(request);
    if (std::holds_alternative<message::MetadataData>(message)) --unanswered_requests_;
    trace("about to send", message);
    return encode_message(message, peer_extension_ids_, outgoing_);
}

// Fills in the blocks of all Piece messages in one pool job. The job owns the buffer, since it may outlive
// us.
Task<Result<>> PeerWire::read_uploads() {
    auto job = [handler = connection_.handler, uploads = uploads_,
                bytes = std::move(outgoing_)]() mutable -> Result<Bytes> {
        for (const auto& [chunk, block_offset] : uploads) {
            QV_TRY(handler->read_chunk_for_upload(chunk, std::span(bytes).subspan(block_offset, chunk.size)));
        }
        return std::move(bytes);
    };
    auto filled = co_await net::run_blocking(connection_.disk_permits, std::move(job));
    if (!filled) co_return fail(EngineError::read_chunk, filled.error());
    outgoing_ = *std::move(filled);
    co_return Result<>();
}

Task<Result<>> PeerWire::send_outgoing(std::string_view operation) {
    QV_CO_TRY(
        co_await write_with_timeout(*stream_, outgoing_, connection_.options.read_write_timeout, operation));
    for (const Upload& upload : uploads_) handler_.on_uploaded_bytes(upload.chunk.size);
    uploads_.clear();
    outgoing_.clear();
    co_return Result<>();
}

}  // namespace qv::engine
