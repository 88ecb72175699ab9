// The torrents of a session, kept in step with its store.
//
// Lookups never wait for the disk. Changes do, so they run on the blocking pool, each to its end, whatever
// becomes of the task that asked. Those of one torrent run one at a time: a pause cannot be recorded after
// the deletion that followed it, and no torrent is left in the table without having been started. Those of
// different torrents run side by side, since the disk of one may have gone silent.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/session/torrent_reference.h"
#include "engine/torrent/session_persistence/session_store.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/blocking.h"
#include "platform/locked.h"

namespace qv::engine {

struct StoredTorrent {
    TorrentId id = 0;
    SerializedTorrent record;
    Bytes torrent_bytes;  // empty when the file has gone
};

// Owned by a std::shared_ptr.
class TorrentTable : public std::enable_shared_from_this<TorrentTable> {
public:
    using MakeTorrent = std::function<std::shared_ptr<TorrentHandle>(TorrentId)>;
    using FindPermits = net::Task<Result<net::Semaphore>>;

    // What only a torrent's running change may do with it. Every call may block.
    class Editor {
    public:
        bool is_stored(TorrentId id, const Id160& info_hash) const;
        // Enters the torrent and stores it. Its id is the requested one, else one more than the largest
        // stored one; without a store, one that was not drawn before. When the table has that id already, its
        // torrent is returned instead. After a failure the new one is neither here nor in the store.
        Result<std::shared_ptr<TorrentHandle>> insert(std::optional<TorrentId> requested,
                                                      const MakeTorrent& make);
        // Brings the torrent's record up to date, unless it has left the table. A failure is only logged.
        void persist(const TorrentHandle& torrent);
        // Stops the torrent for good, and forgets it.
        Result<> remove(const TorrentIdOrInfoHash& reference, bool delete_files);

    private:
        friend class TorrentTable;
        explicit Editor(TorrentTable& table) : table_(table) {}
        void delete_record(const TorrentHandle& torrent);
        TorrentTable& table_;
    };

    // Nothing is stored any more once `session` has been cancelled: the store's folder may belong to the next
    // session.
    TorrentTable(std::optional<JsonSessionPersistenceStore> store, net::CancelToken session)
        : session_(std::move(session)), records_({.store = std::move(store)}) {}

    // Null when there is none.
    std::shared_ptr<TorrentHandle> find(const TorrentIdOrInfoHash& reference);
    std::vector<std::shared_ptr<TorrentHandle>> all();
    // Ends when the torrent is there. The table must outlive the task.
    net::Task<std::shared_ptr<TorrentHandle>> wait_for(Id160 info_hash);

    // Returns a task that runs `change(Editor&)` when the torrent's turn has come, under one of the permits
    // that `disk_permits` then finds, and returns its Result. It fails once the table is closed or the
    // session has ended.
    template <class Change>
    auto edit(const Id160& info_hash, Change change, FindPermits disk_permits = own_permit()) {
        using Changed = std::invoke_result_t<Change&, Editor&>;
        auto job = [self = shared_from_this(), run = std::move(change)]() mutable -> Changed {
            if (self->is_closed()) return fail(EngineError::session_destroyed);
            Editor editor(*self);
            return run(editor);
        };
        return run_in_turn(turn_of(info_hash), std::move(disk_permits), std::move(job));
    }
    // Who takes such a turn waits for all changes of a torrent that have been asked for.
    std::vector<net::Semaphore> turns();

    // These three may block on the store's disk.
    std::optional<std::filesystem::path> stored_folder(const Id160& info_hash);
    std::vector<StoredTorrent> read_stored_torrents();
    // Ends all changes; those that run store nothing more.
    void close();

private:
    struct Records {
        std::optional<JsonSessionPersistenceStore> store;
        TorrentId next_id = 0;
        bool closed = false;
    };

    // The turn is kept while the disk is busy: an add of the same torrent must not overtake this one.
    template <class Job>
    static auto run_in_turn(net::Semaphore turn, FindPermits disk_permits, Job job)
        -> net::Task<std::invoke_result_t<Job&>> {
        auto held = co_await turn.acquire();
        QV_CO_TRY(const net::Semaphore permits, co_await std::move(disk_permits));
        auto in_turn = [held = std::move(held), run = std::move(job)]() mutable { return run(); };
        co_return co_await net::run_blocking(permits, std::move(in_turn));
    }
    static FindPermits own_permit() { co_return net::Semaphore(1); }

    net::Semaphore turn_of(const Id160& info_hash);
    bool is_closed();

    const net::CancelToken session_;
    platform::Locked<std::map<TorrentId, std::shared_ptr<TorrentHandle>>> torrents_;
    net::Notify joined_;
    // Kept for good: a torrent that returns waits for the end of its removal.
    platform::Locked<std::map<Id160, net::Semaphore>> turns_;

    std::mutex records_mutex_;  // held while the store's disk works, but for no torrent's
    Records records_;
};

}  // namespace qv::engine
