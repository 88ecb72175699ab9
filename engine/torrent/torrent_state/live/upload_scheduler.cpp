#include "engine/torrent/torrent_state/live/upload_scheduler.h"

#include <array>

#include "net/race.h"

namespace qv::engine {

net::Task<Result<>> run_upload_scheduler(net::Receiver<UploadRequest> requests,
                                         std::shared_ptr<const RateLimits> torrent_limits,
                                         std::shared_ptr<const SessionServices> session) {
    const std::array limiters{&torrent_limits->upload, &session->rate_limits.upload};
    while (const auto request = co_await requests.receive()) {
        for (const net::ByteRateLimiter* limiter : limiters) {
            if (!limiter->limit()) continue;
            const auto first =
                co_await net::race_in_order(request->tx.closed(), limiter->acquire(request->chunk.size));
            if (first.index() == 1) QV_CO_TRY(std::get<1>(first));
        }
        request->tx.push(ReadChunkRequest{request->chunk});
    }
    co_return Result<>();
}

}  // namespace qv::engine
