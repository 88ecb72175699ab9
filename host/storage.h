// What the interface keeps from one run to the next: texts under keys, in `localStorage.json` in the data
// folder. Several players never write it at the same time: whoever runs first holds the folder.
//
//     {"format":"quorvane-2/storage","version":1,"entries":[["volume","80"], …]}
#pragma once

#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "host/module.h"

namespace qv::host {

inline constexpr std::string_view storage_file_name = "localStorage.json";
inline constexpr std::string_view storage_format = "quorvane-2/storage";
inline constexpr int storage_version = 1;

// Any thread. Changes reach the disk by themselves a moment later, many at once.
class Storage : public std::enable_shared_from_this<Storage> {
public:
    // Never fails. A file that cannot be understood is moved aside under another name and reported, and the
    // storage begins empty.
    static std::shared_ptr<Storage> open(const std::filesystem::path& folder);

    std::optional<std::string> get(const std::string& key) const;
    void set(const std::string& key, const std::string& value);
    void remove(const std::string& key);

    // Writes what the disk does not have yet and waits for it. For the end of the program. A failure has been
    // reported; the file is then what it was.
    void flush();

    // The module "storage", on which the script's `localStorage` stands.
    Module module();

private:
    explicit Storage(std::filesystem::path file) : file_(std::move(file)) {}
    Result<> read();
    void move_aside(const Error& reason);
    void write_later();

    const std::filesystem::path file_;

    std::mutex writing_;  // held for a whole write; taken before `mutex_`
    bool told_of_failure_ = false;

    mutable std::mutex mutex_;  // guards what follows
    std::condition_variable saved_;
    JsonArray entries_;  // as in the file, with whatever others may have put there
    bool unsaved_ = false;
    bool writer_waits_ = false;
    bool keep_file_ = false;  // the file could be neither read nor moved, so nobody may overwrite it
};

}  // namespace qv::host
