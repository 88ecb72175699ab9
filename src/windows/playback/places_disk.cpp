#include "src/windows/playback/places_disk.h"

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <exception>
#include <mutex>
#include <utility>

#include "platform/interruptible.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/media/disk_wait.h"

namespace qv::windows {
namespace {

struct Queue {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::function<void()>> waiting;
    bool is_running = false;
    platform::Clock::time_point last_answer;  // or since when it works
    std::uint64_t begun = 0;                  // how many were ever asked for
    std::uint64_t done = 0;
    int must_finish = 0;
};

Queue& queue() {
    static auto& all = *new Queue;
    return all;
}

void work_off_queue() {
    std::unique_lock lock(queue().mutex);
    while (!queue().waiting.empty()) {
        auto work = std::move(queue().waiting.front());
        queue().waiting.pop_front();
        lock.unlock();
        try {
            work();
        } catch (const std::exception& error) {  // what comes next must go on
            platform::log_error("mpv", "places are not up to date: {}", error.what());
        }
        work = nullptr;  // what it owns may need the lock, too
        lock.lock();
        queue().last_answer = platform::Clock::now();
        ++queue().done;
        queue().changed.notify_all();
    }
    queue().is_running = false;
}

}  // namespace

void ask_places_disk(const std::function<void()>& work, std::chrono::milliseconds patience) {
    platform::run_with_timeout("kept-place", patience, [work] {
        work();
        return true;
    });
}

bool ask_places_disk_in_turn(std::function<void()> work, std::chrono::milliseconds patience) {
    std::unique_lock lock(queue().mutex);
    queue().waiting.push_back(std::move(work));
    const std::uint64_t number = ++queue().begun;
    if (!std::exchange(queue().is_running, true)) {
        queue().last_answer = platform::Clock::now();
        lock.unlock();
        if (!platform::start_detached_thread("kept-places", work_off_queue)) work_off_queue();
        lock.lock();
    }
    return queue().changed.wait_for(lock, patience, [&] { return queue().done >= number; });
}

bool is_places_disk_silent() {
    const std::scoped_lock lock(queue().mutex);
    return queue().is_running && platform::Clock::now() - queue().last_answer >= media::film_disk_timeout;
}

PlacesWork::PlacesWork() {
    const std::scoped_lock lock(queue().mutex);
    ++queue().must_finish;
}

PlacesWork::~PlacesWork() {
    const std::scoped_lock lock(queue().mutex);
    --queue().must_finish;
    queue().changed.notify_all();
}

void finish_places_work(platform::Deadline deadline) {
    std::unique_lock lock(queue().mutex);
    queue().changed.wait_until(lock, deadline.at(), [] { return queue().must_finish == 0; });
}

}  // namespace qv::windows
