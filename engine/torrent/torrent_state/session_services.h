// What the torrents of one session share. The session fills it once; from then on any thread may use it.
// A torrent may outlive its session, and takes the cancelled token for the session's end.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "engine/primitives/id160.h"
#include "engine/torrent/ip_ranges/ip_range_set.h"
#include "engine/torrent/peer_connection/rate_limits.h"
#include "engine/torrent/peer_connection/stream_connector.h"
#include "engine/torrent/storage/have_bitfield.h"
#include "engine/torrent/torrent_state/disk_permits.h"
#include "engine/torrent/torrent_state/speed_estimator.h"
#include "engine/torrent/torrent_state/torrent_stats.h"
#include "net/cancel.h"
#include "net/sync.h"
#include "platform/locked.h"
#include "platform/program.h"

namespace qv::engine {

struct SessionStatistics {
    std::atomic<std::uint64_t> fetched_bytes = 0;
    std::atomic<std::uint64_t> uploaded_bytes = 0;
    std::atomic<std::uint64_t> blocked_incoming_count = 0;
    std::atomic<std::uint64_t> blocked_outgoing_count = 0;
    platform::Locked<PeerCounts> peers;  // of all live torrents
    SpeedEstimator download_speed;       // the session feeds these two
    SpeedEstimator upload_speed;
    const net::Clock::time_point started = net::now();
};

struct SessionServices {
    Id160 peer_id;
    std::string client_name;
    net::CancelToken token;  // every task of a torrent runs under it

    std::shared_ptr<StreamConnector> connector;
    bool ipv4_only = false;
    PeerFilter peer_filter;
    RateLimits rate_limits;

    std::shared_ptr<BitfieldFactory> bitfield_factory = std::make_shared<InMemoryBitfieldFactory>();
    Disks disks;
    // One for each open stream. Apart from the disks': streams that wait must not keep their pieces from
    // being stored.
    net::Semaphore stream_permits{default_blocking_job_limit};

    // For the peers that searches for magnet links' metainfo ask. Many dead links would otherwise use up all
    // files that the process may open.
    net::Semaphore search_permits{platform::open_files_limit() / 2};

    SessionStatistics stats;
};

}  // namespace qv::engine
