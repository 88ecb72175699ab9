// Threads for work that blocks: files, digests, name look-up, other processes.
//
//     static auto& pool = *new ThreadPool("qv-files");   // process-wide pools are never destroyed
//     QV_TRY(pool.run([path] { remember(read_file(path)); }));
//
// Every running job has a thread to itself, so a job may wait for another job. Threads are kept for the
// next jobs and end after a while without any.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/result.h"

namespace qv::platform {

class ThreadPool {
public:
    // The threads' name, as in threads.h.
    explicit ThreadPool(std::string name, std::chrono::milliseconds keep_idle = std::chrono::seconds(10));

    // Does not wait for jobs that still run: they finish by themselves and must own what they use.
    ~ThreadPool();

    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    // Runs the job soon. Any thread may call this. It fails when the system starts no further thread; the
    // job is then dropped. An exception that leaves the job is logged.
    Result<> run(std::move_only_function<void()> job);

private:
    struct Shared;
    std::shared_ptr<Shared> shared_;
};

}  // namespace qv::platform
