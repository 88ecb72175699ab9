#include "engine/torrent/torrent_state/live/upload_scheduler.h"

#include <algorithm>
#include <array>
#include <deque>
#include <list>

#include "net/race.h"

namespace qv::engine {
namespace {

// The waiting requests, in one queue for each peer.
class RoundRobin {
public:
    bool empty() const { return peers_.empty(); }

    void add(UploadRequest request) {
        auto peer = std::ranges::find(peers_, request.tx, &PeerQueue::tx);
        if (peer == peers_.end()) {
            peers_.remove_if([](const PeerQueue& other) { return other.tx.is_closed(); });
            peer = peers_.insert(peers_.end(), {.tx = std::move(request.tx)});
        }
        peer->chunks.push_back(request.chunk);
    }

    // Not when empty.
    UploadRequest take() {
        PeerQueue& peer = peers_.front();
        UploadRequest request{peer.tx, peer.chunks.front()};
        peer.chunks.pop_front();
        if (peer.chunks.empty() || peer.tx.is_closed()) {
            peers_.pop_front();
        } else {
            peers_.splice(peers_.end(), peers_, peers_.begin());
        }
        return request;
    }

private:
    struct PeerQueue {
        net::Sender<WriterRequest> tx;
        std::deque<ChunkInfo> chunks{};  // never empty
    };

    std::list<PeerQueue> peers_;  // the first is next
};

}  // namespace

net::Task<Result<>> run_upload_scheduler(net::Receiver<UploadRequest> requests,
                                         std::shared_ptr<const RateLimits> torrent_limits,
                                         std::shared_ptr<const SessionServices> session) {
    const std::array limiters{&torrent_limits->upload, &session->rate_limits.upload};
    RoundRobin waiting;
    for (;;) {
        if (waiting.empty()) {
            auto arrived = co_await requests.receive();
            if (!arrived) co_return Result<>();
            waiting.add(*std::move(arrived));
        }
        const UploadRequest request = waiting.take();
        for (const net::ByteRateLimiter* limiter : limiters) {
            if (!limiter->limit()) continue;
            const auto first =
                co_await net::race_in_order(request.tx.closed(), limiter->acquire(request.chunk.size));
            if (first.index() == 1) QV_CO_TRY(std::get<1>(first));
            // Only under a limit do requests pile up.
            while (auto arrived = requests.try_receive()) waiting.add(*std::move(arrived));
        }
        request.tx.push(ReadChunkRequest{request.chunk});
    }
}

}  // namespace qv::engine
