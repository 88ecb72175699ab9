// What the interface keeps from one run to the next: texts under keys, in `localStorage.json` in the data
// folder. Others may change that file meanwhile: a development run in the same folder, or the viewer. A run
// then writes only what it changes itself, and sees the rest at its next start. The newest change of a key
// counts, whichever run made it and however long a full disk held it back. A file that was deleted or damaged
// is written anew, with the next change, with all that the run knows; a damaged one is kept beside it.
//
// Whoever has the file open for writing may finish first, for seconds while the player runs. What is written
// there even later is kept beside the file as well.
#pragma once

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "host/change_times.h"
#include "host/module.h"
#include "host/storage_file.h"

namespace qv::host {

// Any thread. Changes reach the disk by themselves a moment later, many at once, or as soon as it takes them.
class Storage : public std::enable_shared_from_this<Storage> {
public:
    // Never fails. A file that cannot be used is moved aside under another name and reported, and the storage
    // begins empty.
    static std::shared_ptr<Storage> open(const std::filesystem::path& folder);

    std::optional<std::string> get(const std::string& key) const;
    void set(const std::string& key, const std::string& value);
    void remove(const std::string& key);

    // Writes what the disk does not have yet and waits for it. A failure has been reported; the file is then
    // what it was.
    void flush();

    // The last flush: what threads that were left behind change afterwards never reaches the file, which
    // others may write from now on. False when changes were lost.
    bool close();

    // Between these two nothing is written, unless the storage is closed. Committing sets a member of the
    // file beside its entries, which so reaches the disk together with the changes in between. Transactions
    // may nest.
    void begin_transaction();
    void commit_transaction(const std::string& name, Json record);

    // Calls `saved` on some thread once the disk has every change made until now.
    using Saved = std::move_only_function<void()>;
    void when_saved(Saved saved);

    // The module "storage", on which the script's `localStorage` stands.
    Module module();

private:
    using Time = ChangeTimes::Time;

    // What this run has changed since its start, and when it last did.
    struct Changes {
        std::vector<std::pair<Time, std::string>> keys;  // each once, oldest first
        std::map<std::string, Time> records;             // members of the file beside its entries
    };

    explicit Storage(std::filesystem::path folder) : folder_(std::move(folder)) {}
    // At a write. Late ones no longer yield to editors, only to other runs; the last one gets through,
    // whatever others do with the file.
    enum class Attempt { first, next, late, last };

    std::filesystem::path free_name_aside() const;
    void change(const std::string& key, std::optional<std::string> text);
    void write_later();
    bool write(const HostStorageFile& content, const Changes& changes);
    // Puts into `merged` what this run has changed after `since`. False when that is nothing.
    static bool merge_changes(const HostStorageFile& content, const Changes& changes, Time since,
                              HostStorageFile& merged, ChangeTimes& times);
    Result<> merge_into_file(const HostStorageFile& content, const Changes& changes, Attempt attempt,
                             platform::Deadline edited);

    const std::filesystem::path folder_;

    std::mutex writing_;  // held for a whole write; taken before `mutex_`
    bool failure_reported_ = false;
    Time saved_until_ = platform::Clock::now();  // the file has had every change made until then
    Time rewritten_;                             // as the file said when this run last wrote it

    mutable std::mutex mutex_;  // guards what follows
    std::condition_variable saved_;
    HostStorageFile content_;
    std::vector<Saved> waiting_;
    int open_transactions_ = 0;
    // Set when the storage is being closed: writes no longer wait for transactions, and for others until
    // then.
    std::optional<Time> yields_until_;
    bool unsaved_ = false;
    Changes changes_;
    bool write_wanted_ = false;  // since the writer last began to write
    bool writer_runs_ = false;
    // Nobody may overwrite the file: the storage is closed, or the file could be neither read nor moved.
    bool keep_file_ = false;
};

}  // namespace qv::host
