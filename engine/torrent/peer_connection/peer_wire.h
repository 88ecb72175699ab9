// A connection after its handshakes: a reader and a writer that take turns on one task, so that what they
// share needs no lock. peer_connection.h describes what they do.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "engine/torrent/peer_connection/peer_connection.h"
#include "engine/torrent/peer_connection/received_blocks.h"
#include "engine/torrent/wire/read_buf.h"

namespace qv::engine {

class PeerWire {
public:
    PeerWire(PeerConnection connection, std::shared_ptr<net::Stream> stream, ReadBuf read_buf,
             net::Receiver<WriterRequest> requests, HaveListener haves);

    // Runs until the reader, the writer or the storing of a block fails.
    net::Task<Result<>> manage_peer_connection(bool supports_extended);

private:
    // A Piece message in `outgoing_` whose block is still to be read.
    struct Upload {
        ChunkInfo chunk;
        std::size_t block_offset = 0;
    };

    net::Task<Result<>> read_and_write();
    net::Task<Result<>> store_blocks();
    void trace(std::string_view event, const Message& message) const;

    net::Task<Result<>> run_reader();
    net::Task<Result<Message>> read_message();
    net::Task<> wait_while_silence_is_allowed();
    net::Task<Result<>> receive(const Message& message);

    net::Task<Result<>> run_writer();
    net::Task<Result<>> send_extended_handshake();
    net::Task<Result<>> send_bitfield();
    net::Task<Result<WriterRequest>> next_request();
    net::Task<std::uint32_t> next_have();
    Result<> append_waiting_requests(const WriterRequest& first);
    Result<> append(const WriterRequest& request);
    net::Task<Result<>> read_uploads();
    net::Task<Result<>> send_outgoing(std::string_view operation);

    const PeerConnection connection_;
    PeerConnectionHandler& handler_;
    const std::shared_ptr<net::Stream> stream_;
    message::PeerExtensionIds peer_extension_ids_;
    std::ptrdiff_t unanswered_requests_ = 0;  // of the peer, for blocks and metadata

    ReadBuf read_buf_;
    ReceivedBlocks received_blocks_;

    net::Receiver<WriterRequest> requests_;
    HaveListener haves_;
    Bytes outgoing_;
    std::vector<Upload> uploads_;
};

}  // namespace qv::engine
