// Threads with a name, and how gently they use the machine.
//
//     QV_TRY(auto thread, start_thread("mpv-events", [&] { … }));     // joined when `thread` goes
//     QV_TRY(start_detached_thread("qv-sweep", [folder] { … }));      // owns all it uses
//
// Starting can fail when the system has no resources for another thread; the work is then dropped and the
// error says why. An exception that leaves the work ends this thread alone and is logged.
#pragma once

#include <functional>
#include <string_view>
#include <thread>

#include "base/result.h"

namespace qv::platform {

// Debuggers and the system's tools show the first 15 bytes of the name.
Result<std::jthread> start_thread(std::string_view name, std::move_only_function<void()> work);
Result<> start_detached_thread(std::string_view name, std::move_only_function<void()> work);

// Fails when the system starts no further thread just now. For use before calls into a library that would
// wait for one.
Result<> check_for_free_thread();

// From now on the calling thread, and those that it starts, get about a tenth of a processor that another
// thread wants too. There is no way back, so it is not for a thread of a pool.
void lower_thread_priority();

// While it lives, the thread that made it leaves the disk to others and preempts nobody when it wakes; its
// share of the processor stays. One inside another changes nothing. To be destroyed on the same thread. What
// start_thread starts meanwhile is not in the background: others may wait for a pool's thread.
class BackgroundMode {
public:
    BackgroundMode();
    ~BackgroundMode();
    BackgroundMode(const BackgroundMode&) = delete;
    BackgroundMode& operator=(const BackgroundMode&) = delete;

private:
    bool changed_ = false;
};

}  // namespace qv::platform
