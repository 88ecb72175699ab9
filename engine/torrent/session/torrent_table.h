// The torrents of a session, kept in step with its store.
//
// Lookups never wait for the disk. Changes do, so they run on the blocking pool, one at a time and each to
// its end, whatever becomes of the task that asked: two adds cannot draw one id, a pause cannot be recorded
// after the deletion that followed it, and no torrent is left in the table without having been started.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "engine/torrent/session/torrent_reference.h"
#include "engine/torrent/session_persistence/session_store.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/blocking.h"
#include "platform/locked.h"

namespace qv::engine {

// Owned by a std::shared_ptr.
class TorrentTable : public std::enable_shared_from_this<TorrentTable> {
public:
    // What only the change that is running may do. Every call may block.
    class Editor {
    public:
        // One more than the largest stored id; without a store, one that was not drawn before.
        TorrentId draw_id();
        // Enters the torrent and stores it. After a failure it is neither here nor in the store.
        Result<> insert(const std::shared_ptr<TorrentHandle>& torrent);
        // Brings the torrent's record up to date, unless it has left the table. A failure is only logged.
        void persist(const TorrentHandle& torrent);
        // Stops the torrent for good, and forgets it.
        Result<> remove(const TorrentIdOrInfoHash& reference, bool delete_files);

        const std::optional<JsonSessionPersistenceStore>& store() const { return table_.store_; }

    private:
        friend class TorrentTable;
        explicit Editor(TorrentTable& table) : table_(table) {}
        TorrentTable& table_;
    };

    explicit TorrentTable(std::optional<JsonSessionPersistenceStore> store) : store_(std::move(store)) {}

    // Null when there is none.
    std::shared_ptr<TorrentHandle> find(const TorrentIdOrInfoHash& reference);
    std::vector<std::shared_ptr<TorrentHandle>> all();

    // Returns a task that runs `change(Editor&)` in its turn and returns its result.
    template <class Change>
    auto edit(Change change) {
        return net::run_blocking(edit_turn_, [self = shared_from_this(), run = std::move(change)]() mutable {
            Editor editor(*self);
            return run(editor);
        });
    }

private:
    platform::Locked<std::map<TorrentId, std::shared_ptr<TorrentHandle>>> torrents_;

    net::Semaphore edit_turn_{1};  // guards what follows
    std::optional<JsonSessionPersistenceStore> store_;
    TorrentId next_id_ = 0;
};

}  // namespace qv::engine
