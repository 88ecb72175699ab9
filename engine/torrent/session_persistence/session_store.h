// Keeps a session's torrents from one run to the next. The records in memory are the truth; "session.json" is
// rewritten whole after every change, and a session that changes nothing writes nothing.
//
// Every call may block on the disk. The store has no lock of its own: one thread at a time uses it.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/session_persistence/session_database.h"

namespace qv::engine {

class JsonSessionPersistenceStore {
public:
    // Makes the folder when it is missing. A "session.json" that does not parse is a failure, and stays as it
    // is.
    static Result<JsonSessionPersistenceStore> open(const std::filesystem::path& folder);

    std::string description() const;
    const SessionDatabase& records() const { return records_; }

    // One more than the largest stored id.
    std::size_t next_torrent_id() const;

    // Stores a torrent that is being added, in place of any record with its id or its info hash. After a
    // failure the records are as they were. A .torrent file that cannot be written is only logged: peers can
    // replace it.
    Result<> store_torrent(std::size_t id, SerializedTorrent record, ByteView torrent_bytes);

    // After a failure the change stays in memory, and the next successful write includes it.
    Result<> update_torrent(std::size_t id, SerializedTorrent record);

    // Removes the record, then the torrent's .torrent and .bitv files.
    Result<> delete_torrent(std::size_t id);

    // The torrent's .torrent file. Empty, with a warning, when that cannot be read.
    Bytes read_torrent_bytes(const Id160& info_hash) const;

private:
    JsonSessionPersistenceStore(std::filesystem::path folder, SessionDatabase records)
        : folder_(std::move(folder)), records_(records), written_(std::move(records)) {}

    void write_torrent_bytes(const Id160& info_hash, ByteView bytes) const;
    Result<> store_session_database();

    std::filesystem::path folder_;
    SessionDatabase records_;
    SessionDatabase written_;  // what the file holds
};

}  // namespace qv::engine
