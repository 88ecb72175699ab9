#include "engine/torrent/peer_connection/metadata_fetch.h"

#include <fmt/core.h>

#include <algorithm>
#include <map>

#include "base/digest.h"
#include "engine/bencode/reader.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/peer_connection/peer_connection.h"

namespace qv::engine {
namespace {

using message::metadata_piece_size;

constexpr std::uint32_t max_metadata_size = 32 * 1024 * 1024;

// The pieces of one dictionary. Memory is taken for what has arrived, not for what a peer announces.
class MetadataAssembly {
public:
    explicit MetadataAssembly(std::uint32_t size) : size_(size) {}

    std::uint32_t piece_count() const { return (size_ + metadata_piece_size - 1) / metadata_piece_size; }
    bool is_complete() const { return pieces_.size() == piece_count(); }

    Result<> record_metadata_piece(std::uint32_t index, ByteView data) {
        if (index >= piece_count()) return fail("wrong index", ErrorKind::invalid_input);
        const std::uint32_t expected = std::min(metadata_piece_size, size_ - index * metadata_piece_size);
        if (data.size() != expected) {
            return fail(
                fmt::format("expected length of piece {} to be {}, but got {}", index, expected, data.size()),
                ErrorKind::invalid_input);
        }
        if (!pieces_.try_emplace(index, data.begin(), data.end()).second) {
            return fail(fmt::format("already received piece {}", index), ErrorKind::invalid_input);
        }
        return {};
    }

    Bytes joined() const {
        Bytes whole;
        whole.reserve(size_);
        for (const auto& [index, piece] : pieces_) whole.insert(whole.end(), piece.begin(), piece.end());
        return whole;
    }

private:
    std::uint32_t size_;
    std::map<std::uint32_t, Bytes> pieces_;
};

// Asks for all pieces at once, and disconnects when it has the dictionary.
class MetadataPeerHandler final : public PeerConnectionHandler {
public:
    MetadataPeerHandler(const Id160& info_hash, net::Sender<WriterRequest> writer)
        : info_hash_(info_hash), writer_(std::move(writer)) {}

    std::optional<Bytes> take_dictionary() { return std::exchange(dictionary_, std::nullopt); }

    Result<> on_handshake(const Handshake& handshake, ConnectionKind /*kind*/) override {
        if (handshake.supports_extended()) return {};
        return fail(
            "this peer does not support extended handshaking, which is a prerequisite to download metadata",
            ErrorKind::unsupported);
    }

    Result<> on_extended_handshake(const message::ExtendedHandshake& handshake) override {
        if (!handshake.metadata_size) return fail("peer does not have metadata_size", ErrorKind::unsupported);
        if (!handshake.ids.ut_metadata)
            return fail("peer does not support ut_metadata", ErrorKind::unsupported);
        if (*handshake.metadata_size > max_metadata_size) {
            return fail(fmt::format("metadata size {} is too big", *handshake.metadata_size),
                        ErrorKind::too_large);
        }
        // Each one queues up to 2,048 requests.
        if (++handshakes_ > max_handshakes) return fail("too many extended handshakes", ErrorKind::too_large);
        assembly_.emplace(*handshake.metadata_size);
        // The queue lives as long as the connection that calls us, so pushing cannot fail.
        writer_.push(message::Unchoke{});
        writer_.push(message::Interested{});
        for (std::uint32_t i = 0; i < assembly_->piece_count(); ++i)
            writer_.push(message::MetadataRequest{i});
        return {};
    }

    Result<> on_message(const Message& received) override {
        const auto* data = std::get_if<message::MetadataData>(&received);
        if (data == nullptr || !assembly_) return {};
        QV_TRY(assembly_->record_metadata_piece(data->piece, data->data));
        if (!assembly_->is_complete()) return {};

        Bytes whole = assembly_->joined();
        if (sha1(whole) != info_hash_.bytes) return fail("info checksum invalid", ErrorKind::invalid_input);
        QV_TRY(bencode::parse_dictionary(whole));
        dictionary_ = std::move(whole);
        return fail(EngineError::disconnect);
    }

    // The piece count is still unknown: as many as the largest dictionary has hashes for.
    std::size_t max_bitfield_bytes() const override { return max_metadata_size / sizeof(Sha1Sum) / 8 + 1; }

    // Without the dictionary there is no content to offer or to take.
    std::optional<std::uint32_t> metadata_size() const override { return std::nullopt; }
    Result<std::optional<Bytes>> bitfield_to_send() override { return std::nullopt; }
    bool should_send_have(std::uint32_t /*piece*/) override { return false; }
    void on_uploaded_bytes(std::uint32_t /*bytes*/) override {}
    Result<std::optional<ChunkInfo>> on_received_piece(const message::Piece& /*piece*/) override {
        return std::nullopt;
    }
    Result<> on_chunk_received(const ChunkInfo& /*chunk*/, ByteView /*block*/) override { return {}; }
    Result<> read_chunk_for_upload(const ChunkInfo& /*chunk*/, std::span<std::uint8_t> /*block*/) override {
        return fail("the peer is not supposed to be requesting chunks");
    }

private:
    static constexpr unsigned max_handshakes = 8;

    const Id160 info_hash_;
    const net::Sender<WriterRequest> writer_;
    unsigned handshakes_ = 0;
    std::optional<MetadataAssembly> assembly_;
    std::optional<Bytes> dictionary_;
};

}  // namespace

net::Task<Result<Bytes>> fetch_metadata_from_peer(MetadataFetch fetch, Endpoint peer) {
    net::Queue<WriterRequest> writer;
    const auto handler = std::make_shared<MetadataPeerHandler>(fetch.info_hash, std::move(writer.sender));
    PeerConnection connection{.peer = peer,
                              .info_hash = fetch.info_hash,
                              .our_peer_id = fetch.our_peer_id,
                              .client_name = std::move(fetch.client_name),
                              .options = fetch.options,
                              .handler = handler,
                              .connector = std::move(fetch.connector)};
    const Result<> end =
        co_await run_outgoing_connection(std::move(connection), std::move(writer.receiver), std::nullopt);
    if (auto dictionary = handler->take_dictionary()) co_return *std::move(dictionary);
    co_return fail(end.error().with_context("error reading metainfo from " + peer.text()));
}

}  // namespace qv::engine
