// Everything that the player holds for torrents: the engine session and the stream server, which start with
// the first add and stop when nobody has watched for a while, and the torrents that are open.
//
//     const auto module = std::make_shared<TorrentModuleState>(settings);
//     QV_CO_TRY(const AddedTorrent added, co_await add_torrent_from_source(module, link, prefs));
//     module->keep({.kept = {added.info_hash}, .playing = added.info_hash});
//     play(added.files[0].url);
//
// The program has one, which src/app/ owns. Making it costs nothing: no disk, no thread, no socket. Any
// thread may call anything; the object outlives the tasks that it returns. The session lock comes before the
// locks of OpenTorrents.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/dualstack_sockets/bind_device.h"
#include "engine/primitives/id160.h"
#include "net/sync.h"
#include "platform/locked.h"
#include "src/torrent/session/session_start.h"
#include "src/torrent/state/open_torrents.h"
#include "src/torrent/state/session_prefs.h"

namespace qv::torrent {

class StreamServer;

struct TorrentSettings {
    std::filesystem::path default_dir;  // see dirs/roots.h
    // Called with a folder whose files are about to be deleted or moved, to drop the work on them and what
    // was made of them. May block.
    std::function<void(const std::filesystem::path&)> forget_media_under = [](const std::filesystem::path&) {
    };
    std::vector<std::string> dht_bootstrap_hosts;  // "host:port"
    std::chrono::milliseconds idle_stop_delay = std::chrono::seconds(45);
};

struct RunningSession {
    SessionPtr session;
    std::optional<std::string> bind_interface;
    std::uint16_t stream_port = 0;
};

class TorrentModuleState : public std::enable_shared_from_this<TorrentModuleState> {
public:
    explicit TorrentModuleState(TorrentSettings settings);
    ~TorrentModuleState();

    const TorrentSettings& settings() const { return settings_; }
    const std::shared_ptr<OpenTorrents>& torrents() const { return torrents_; }
    // 0 while no stream server runs.
    std::uint16_t stream_port() const { return stream_port_; }

    // --- The session --------------------------------------------------------------------------------

    // The running session if it has these preferences and its route leads where it did; else a new one.
    net::Task<Result<RunningSession>> ensure_torrent_session(SessionPrefs prefs);

    // Stops the running session if the change makes its preferences differ, and returns whether it did. The
    // change is not kept: the next add brings its own preferences.
    net::Task<bool> stop_session_if_changed(std::function<void(SessionPrefs&)> change);

    // Its holder is the only one who starts or stops a session, puts a torrent into a folder, or deletes one.
    net::Semaphore::Acquire lock_session() { return session_lock_.lock(); }

    // Closes the torrent and takes it out of the session, so that its files may be changed; they stay. Waits
    // ten seconds at most, and only logs failures. The caller holds the session lock.
    net::Task<> remove_torrent_from_session(Id160 info_hash);

    // Writes down which pieces have arrived and which torrents are left, stops downloading, and tells the
    // trackers. Blocks; for the end of the process.
    void pause_for_exit();

    // --- The idle stop ------------------------------------------------------------------------------

    // Counts a use. After `idle_stop_delay` without another, the session and the stream server stop, unless
    // an add is under way or an open torrent is kept.
    void arm_session_idle_stop();

    // As OpenTorrents::keep, and counts a use.
    void keep(KeepRequest request);

    // Holds off the idle stop while it lives, and counts a use when it goes.
    class AddInFlight {
    public:
        explicit AddInFlight(std::shared_ptr<TorrentModuleState> module);
        ~AddInFlight();
        AddInFlight(const AddInFlight&) = delete;
        AddInFlight& operator=(const AddInFlight&) = delete;

    private:
        std::shared_ptr<TorrentModuleState> module_;
    };

private:
    static net::Task<> run_session_idle_stop(std::weak_ptr<TorrentModuleState> module,
                                             std::chrono::milliseconds delay, std::uint64_t armed);
    net::Task<> stop_if_idle(std::uint64_t armed);
    net::Task<> stop_torrent_session();
    bool has_store();

    const TorrentSettings settings_;
    const std::shared_ptr<OpenTorrents> torrents_ = std::make_shared<OpenTorrents>();
    const std::shared_ptr<engine::OpenFileLimiter> open_files_;

    std::atomic<std::uint64_t> adds_in_flight_ = 0;
    std::atomic<std::uint64_t> session_use_generation_ = 0;
    std::atomic<std::uint16_t> stream_port_ = 0;
    platform::Locked<std::optional<StoreClaim>> store_;  // of the running session

    net::Mutex session_lock_;  // guards the rest
    SessionPrefs prefs_;       // of the running session
    std::optional<sockets::BindDevice> bind_device_;
    std::unique_ptr<StreamServer> stream_server_;
};

}  // namespace qv::torrent
