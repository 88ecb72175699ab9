#include "engine/torrent/peer_connection/received_blocks.h"

#include <utility>

#include "base/assert.h"
#include "net/blocking.h"

namespace qv::engine {

net::Task<> ReceivedBlocks::add(ChunkInfo chunk, message::Piece block) {
    QV_ASSERT(chunk.size == block.length());
    collecting_.chunks.push_back(chunk);
    Bytes& data = collecting_.data;
    data.insert(data.end(), block.first.begin(), block.first.end());
    data.insert(data.end(), block.second.begin(), block.second.end());
    if (collecting_.chunks.size() == 1) added_.notify_all();
    while (collecting_.chunks.size() >= max_batch_blocks) co_await progressed_.wait();
}

net::Task<> ReceivedBlocks::flush() {
    while (storing_ || !collecting_.chunks.empty()) co_await progressed_.wait();
}

net::Task<Result<>> ReceivedBlocks::run() {
    Batch spare;
    for (;;) {
        while (collecting_.chunks.empty()) co_await added_.wait();
        // The permit first: while the disk is busy with others, the batch grows.
        auto permit = co_await disk_permits_.acquire();
        auto job = net::spawn_blocking(
            std::move(permit),
            [handler = handler_, batch = std::exchange(collecting_, std::move(spare))]() mutable {
                return store(*handler, std::move(batch));
            });
        storing_ = true;
        progressed_.notify_all();

        QV_CO_TRY(Result<Batch> stored, co_await job);
        QV_CO_TRY(spare, std::move(stored));
        storing_ = false;
        progressed_.notify_all();
    }
}

// Returns the batch emptied, for its memory.
Result<ReceivedBlocks::Batch> ReceivedBlocks::store(PeerConnectionHandler& handler, Batch batch) {
    ByteView rest = batch.data;
    for (const ChunkInfo& chunk : batch.chunks) {
        if (const auto stored = handler.on_chunk_received(chunk, rest.first(chunk.size)); !stored) {
            return fail(stored.error().with_context("error processing received chunk " + chunk.text()));
        }
        rest = rest.subspan(chunk.size);
    }
    batch.chunks.clear();
    batch.data.clear();
    return batch;
}

}  // namespace qv::engine
