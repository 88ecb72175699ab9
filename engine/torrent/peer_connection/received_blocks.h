// The blocks of one connection on their way to the disk.
//
// A hop to the blocking pool costs more than storing a block. So the reader collects blocks in one batch
// while a pool job stores the other, and the two swap. Nothing waits for a batch to fill: a lone block goes
// at once. All calls come from the connection's task.
#pragma once

#include <memory>
#include <vector>

#include "engine/torrent/peer_connection/handler.h"
#include "net/sync.h"

namespace qv::engine {

class ReceivedBlocks {
public:
    ReceivedBlocks(std::shared_ptr<PeerConnectionHandler> handler, net::Semaphore disk_permits)
        : handler_(std::move(handler)), disk_permits_(std::move(disk_permits)) {}

    // Copies the block, and then waits while the batch is full.
    net::Task<> add(ChunkInfo chunk, message::Piece block);

    // Waits until every block that was added has been stored.
    net::Task<> flush();

    // Does the storing; it must run beside the other two. Ends only when a block cannot be stored.
    net::Task<Result<>> run();

private:
    static constexpr std::size_t max_batch_blocks = 8;

    struct Batch {
        std::vector<ChunkInfo> chunks;
        Bytes data;  // their blocks, end to end
    };
    static Result<Batch> store(PeerConnectionHandler& handler, Batch batch);

    std::shared_ptr<PeerConnectionHandler> handler_;
    net::Semaphore disk_permits_;
    Batch collecting_;
    bool storing_ = false;
    net::Notify added_;
    net::Notify progressed_;
};

}  // namespace qv::engine
