// Files that are opened when they are used, and a limit on how many of them stay open.
#pragma once

#include <cstddef>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "base/result.h"
#include "engine/torrent/storage/disk_storage.h"
#include "net/shared_file.h"

namespace qv::engine {

class OpenFileLimiter;

// An existing file whose descriptor comes and goes. Any number of threads may use it at once.
class OpenedFile : public std::enable_shared_from_this<OpenedFile> {
public:
    explicit OpenedFile(std::filesystem::path path) : path_(std::move(path)) {}

    // Runs the operation on the file, which is opened first if need be and then counts against the limiter.
    Result<> access(OpenFileLimiter& limiter, const FileOperation& operation);

    // Waits for running operations.
    void close();
    // False, at once, while an operation runs.
    bool try_close();

private:
    Result<> open_and_run(const FileOperation& operation, bool& opened);
    Result<> run(const FileOperation& operation) const;

    const std::filesystem::path path_;
    std::shared_mutex mutex_;  // shared for the duration of an operation
    net::SharedFile file_;     // null while it is closed
};

// Closes the files that were opened longest ago, but never one that is in use: more than `max_open` stay open
// only while more are used at the same moment. Any thread may use it.
class OpenFileLimiter {
public:
    static constexpr std::size_t max_open_files = 64;

    explicit OpenFileLimiter(std::size_t max_open = max_open_files) : max_open_(max_open) {}

    void on_opened(const std::shared_ptr<OpenedFile>& file);

private:
    const std::size_t max_open_;
    std::mutex mutex_;
    std::deque<std::weak_ptr<OpenedFile>> open_;  // in the order of opening
};

}  // namespace qv::engine
