// Where paths lead, for callers that must not hang on a network share that has gone silent.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "base/result.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/thread_pool.h"

namespace qv::media {

// Any thread.
class RealPaths {
public:
    using Resolve = std::function<Result<std::filesystem::path>(const std::filesystem::path&)>;
    using Predicate = std::function<bool(const std::filesystem::path&)>;

    // `resolve` runs on threads of this object, and may outlive it.
    explicit RealPaths(std::chrono::milliseconds timeout, Resolve resolve = platform::canonical_path);

    // The absolute path with all symbolic links resolved; what has gone, or lets nobody in, still has the
    // folders before it. Fails with `timed_out` when the disk does not answer in time, or the current folder
    // has gone. While a path is overdue, asking for it again fails at once, and so does asking for any path
    // while several are.
    Result<std::string> find(const std::filesystem::path& path);

    // What `predicate` says of the file, with the same timeout. A share may resolve a path from its cache and
    // still be silent when the file is read.
    Result<bool> check(const std::filesystem::path& file, Predicate predicate);

private:
    template <class T>
    Result<T> ask_disk(const std::filesystem::path& path, std::function<Result<T>()> question);

    struct Shared {
        const Resolve resolve;
        platform::Locked<std::set<std::string>> overdue;
    };

    const std::chrono::milliseconds timeout_;
    const std::shared_ptr<Shared> shared_;
    platform::ThreadPool pool_{"real-paths"};
};

}  // namespace qv::media
