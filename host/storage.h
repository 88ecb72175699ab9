// What the interface keeps from one run to the next: texts under keys, in `localStorage.json` in the data
// folder. Others may change that file meanwhile: a development run in the same folder, or the viewer. A run
// then writes only what it changes itself, and sees the rest at its next start. A file that was deleted or
// damaged is written anew with all that the run knows. A change that could not be written gives way to what
// another run has stored under its key since, unless the file was written anew meanwhile.
#pragma once

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/result.h"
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
    struct Changed {
        std::set<std::string> keys;
        std::set<std::string> records;  // members of the file beside its entries
    };

    explicit Storage(std::filesystem::path folder) : folder_(std::move(folder)) {}
    void move_aside(const Error& reason);
    void change(const std::string& key, std::optional<std::string> text);
    void write_later();
    bool write(HostStorageFile content, const Changed& changed);
    Result<> merge_into_file(HostStorageFile& content, const Changed& changed);

    const std::filesystem::path folder_;

    std::mutex writing_;  // held for a whole write; taken before `mutex_`
    bool failure_reported_ = false;
    // `content_` as last read or written: while the file equals it, nobody else wrote. Once somebody did, it
    // is nothing until the next write succeeds.
    std::optional<HostStorageFile> own_;
    std::set<std::string> overdue_;                   // the keys whose write failed
    std::optional<HostStorageFile> file_at_failure_;  // as it was then, unless it was deleted or damaged

    mutable std::mutex mutex_;  // guards what follows
    std::condition_variable saved_;
    HostStorageFile content_;
    std::vector<Saved> waiting_;
    int open_transactions_ = 0;
    bool unsaved_ = false;
    Changed changed_;            // since the last write
    bool write_wanted_ = false;  // since the writer last began to write
    bool writer_runs_ = false;
    // Nobody may overwrite the file: the storage is closed, or the file could be neither read nor moved.
    bool keep_file_ = false;
};

}  // namespace qv::host
