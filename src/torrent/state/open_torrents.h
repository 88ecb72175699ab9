// The running engine session, the torrents that the player has opened in it, and which of them download.
//
// A torrent is opened paused and with no file selected. Reading a file selects it and resumes the torrent;
// the interface says which torrents it keeps, and all others are paused again.
//
// A key is the info hash in lower-case hexadecimal digits, and is matched exactly. Any thread may call
// anything; the object outlives the tasks that it returns. Locks are taken in the order `keep_lock_`,
// `slot_`, `keep_request_`, and only the first is held across waits.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "base/result.h"
#include "net/sync.h"
#include "net/task.h"
#include "platform/locked.h"

namespace qv::engine {
class EngineSession;
class TorrentHandle;
}  // namespace qv::engine

namespace qv::torrent {

using SessionPtr = std::shared_ptr<engine::EngineSession>;
using TorrentPtr = std::shared_ptr<engine::TorrentHandle>;

struct KeepRequest {
    std::set<std::string> kept;
    std::optional<std::string> playing;
    std::uint64_t file = 0;  // the one that plays
};

class OpenTorrents : public std::enable_shared_from_this<OpenTorrents> {
public:
    // --- The table ----------------------------------------------------------------------------------

    // Both are null when there is none.
    SessionPtr session() const;
    TorrentPtr find(const std::string& key) const;

    // Closes all torrents, and returns the previous session.
    SessionPtr replace_session(SessionPtr session);

    // A torrent of the current session. One that is open already keeps its selected files.
    void open(const TorrentPtr& torrent);
    // The torrent stays in the session.
    void close(const std::string& key);

    // --- What downloads -----------------------------------------------------------------------------

    // Waits for the torrent's check, and gives up when nothing is checked for a minute. Then, unless the file
    // is complete, adds it to the selected files and resumes the torrent.
    net::Task<Result<TorrentPtr>> select_file_and_resume(std::string key, std::uint64_t index);

    // Replaces the request, and applies it in the background.
    void keep(KeepRequest request);
    // Pauses the open torrents that are not kept. Resumes the playing one if it was paused here and its file
    // is not complete.
    net::Task<> update_kept_torrents();
    bool is_any_kept() const;

private:
    struct Entry;
    struct Slot {
        SessionPtr session;
        std::map<std::string, std::shared_ptr<Entry>> entries;
    };

    std::shared_ptr<Entry> find_entry(const std::string& key) const;
    void update_in_background();
    static net::Task<Result<>> resume(std::shared_ptr<OpenTorrents> self, SessionPtr session,
                                      TorrentPtr torrent);

    mutable platform::Locked<Slot> slot_;
    mutable platform::Locked<KeepRequest> keep_request_;
    net::Mutex keep_lock_;
    std::set<std::string> paused_by_keep_;  // guarded by `keep_lock_`
};

// Pauses a torrent and records that. Unlike the engine's own pause, it lets a running check go on, so that
// whoever waits for the check is not kept waiting.
net::Task<Result<>> pause_after_check(SessionPtr session, TorrentPtr torrent);

}  // namespace qv::torrent
