#include "src/cast/state/cast_state.h"

#include "net/race.h"
#include "platform/threads.h"
#include "src/media/private_media.h"

namespace qv::cast {

namespace {

constexpr std::chrono::milliseconds cast_shutdown_grace{700};

}  // namespace

CastState::CastState(const std::filesystem::path& cache_dir, TorrentAnswerer torrents)
    : cache(std::make_shared<CastCache>(cache_dir / "cast")), server(std::move(torrents)) {}

void CastState::open_cache_in_background() {
    // Without a thread its first user opens it.
    static_cast<void>(platform::start_detached_thread("cast-cache", [opened = cache] { opened->open(); }));
}

void CastState::stop_active_serving() {
    loads.supersede_all();
    server.stop_active_serving();
}

double CastState::disconnect_cast_session() {
    stop_active_serving();
    const auto session = receiver.disconnect();
    return session ? session->status->get().position_now(net::now()) : 0;
}

void CastState::shut_down() {
    const platform::Deadline deadline = cast_shutdown_grace;
    preparations.slot.close();
    discovery.stop_cast_discovery();
    disconnect_cast_session();
    conversions.close().clean_up();
    if (const auto task = receiver.stopping_task()) {
        // A receiver that does not answer is left as it is.
        static_cast<void>(net::block_on(net::with_deadline(deadline.at(), task->ended())));
    }
    cache->wait_until_unclaimed(deadline);
    cache->remove_private_media_if_alone(
        media::forgotten_source_filter(media::private_media(), platform::Links::keep));
    cache->report_undeleted_prepared_copies();
}

}  // namespace qv::cast
