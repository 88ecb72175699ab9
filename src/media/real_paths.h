// Where paths lead, for callers that must not hang on a network share that has gone silent.
//
// This is for short questions that come again and again: while a path is overdue, nobody waits for it anew. A
// task that waits for a film uses `answer_in_time` (src/media/disk_wait.h), and any other work that blocks
// `run_with_timeout` (platform/interruptible.h), which takes a thread each time.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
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
    using ReadLink = std::function<std::filesystem::path(const std::filesystem::path&)>;
    using Work = std::function<bool(const std::filesystem::path&)>;

    // `read_link` runs on threads of this object, and may outlive it.
    explicit RealPaths(std::chrono::milliseconds timeout, ReadLink read_link = platform::read_link);

    // The absolute path with all symbolic links resolved, also of what has gone or lets nobody in. Fails with
    // `timed_out` when the disk does not answer in time, or the current folder has gone. While a path is
    // overdue, asking for it again fails at once; while several are, asking for any other waits but a moment;
    // and while very many are, that fails at once, too.
    Result<std::string> find(const std::filesystem::path& path);

    // Where an overdue path leads if there are no links on the silent disk itself.
    std::string followed_so_far(const std::filesystem::path& path) const;

    // Does the work, which may read or write the file, with the same timeout: a share may resolve a path from
    // its cache and still be silent then. What is late goes on unheeded, so it must own all that it uses.
    Result<bool> ask(const std::filesystem::path& file, Work work);

private:
    template <class T>
    Result<T> ask_disk(const std::filesystem::path& path, std::function<Result<T>()> question);

    struct Shared {
        const ReadLink read_link;
        platform::Locked<std::set<std::string>> overdue;
        platform::Locked<std::map<std::string, std::string>> followed;  // while a path is being asked for
    };
    static Result<std::string> follow_links(Shared& shared, const std::filesystem::path& path);

    const std::chrono::milliseconds timeout_;
    const std::shared_ptr<Shared> shared_;
    platform::ThreadPool pool_{"real-paths"};
};

// The one that all questions about private media share. A silent disk costs each of them a second at most.
RealPaths& real_paths();

}  // namespace qv::media
