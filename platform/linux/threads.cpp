#include "platform/threads.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <system_error>

#include "base/text.h"
#include "platform/log.h"

namespace qv::platform {

namespace {

constexpr int disk_priority_of_thread = 1;   // IOPRIO_WHO_PROCESS; with id 0 it means the calling thread
constexpr int idle_disk_priority = 3 << 13;  // the class IOPRIO_CLASS_IDLE

// Of the thread before it went into the background; nothing while it is not there.
thread_local std::optional<int> earlier_disk_priority;

void leave_background(int disk_priority) {
    const sched_param none{};
    ::sched_setscheduler(0, SCHED_OTHER, &none);
    ::syscall(SYS_ioprio_set, disk_priority_of_thread, 0, disk_priority);
}

}  // namespace

Result<std::jthread> start_thread(std::string_view name, std::move_only_function<void()> work) {
    try {
        return std::jthread([name = std::string(name), work = std::move(work),
                             inherited_background = earlier_disk_priority]() mutable {
            if (inherited_background) leave_background(*inherited_background);
            ::pthread_setname_np(::pthread_self(), std::string(first_bytes(name, 15)).c_str());
            try {
                work();
            } catch (const std::exception& error) {
                log_error("threads", "{} ended early: {}", name, error.what());
            }
        });
    } catch (const std::system_error& error) {
        return fail(Error::from_system(error.code().value()).with_context("no new thread"));
    }
}

Result<> start_detached_thread(std::string_view name, std::move_only_function<void()> work) {
    QV_TRY(auto thread, start_thread(name, std::move(work)));
    thread.detach();
    return {};
}

Result<> check_for_free_thread() {
    QV_TRY(const auto thread, start_thread("qv-check", [] {}));
    return {};
}

// On Linux the "nice" value belongs to the thread.
void lower_thread_priority() {
    constexpr int nice_steps = 10;  // each takes a fifth off its weight
    ::setpriority(PRIO_PROCESS, 0, ::getpriority(PRIO_PROCESS, 0) + nice_steps);
}

// The thread's "nice" value stays as it is: without privileges there is no way back.
BackgroundMode::BackgroundMode() {
    if (earlier_disk_priority) return;
    const auto disk_priority = static_cast<int>(::syscall(SYS_ioprio_get, disk_priority_of_thread, 0));
    const sched_param none{};
    if (::sched_getscheduler(0) != SCHED_OTHER || disk_priority < 0) return;
    ::sched_setscheduler(0, SCHED_BATCH, &none);
    ::syscall(SYS_ioprio_set, disk_priority_of_thread, 0, idle_disk_priority);
    earlier_disk_priority = disk_priority;
    changed_ = true;
}

BackgroundMode::~BackgroundMode() {
    if (!changed_) return;
    leave_background(*earlier_disk_priority);
    earlier_disk_priority.reset();
}

}  // namespace qv::platform
