// Waiting for what nothing can interrupt, such as a silent disk or a locked keyring, only while it matters.
//
//     const auto size = run_until_stopped("size", film.get_token(), 0s, [path] { return size_of(path); });
//     if (!size) return;  // the film has ended, and the disk has not answered yet
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string_view>
#include <type_traits>
#include <utility>

#include "platform/threads.h"

namespace qv::platform {

// Does the work on a thread of that name and returns its result, or nothing once `patience` has passed since
// the stop. The work then goes on unheeded, so it must own all that it uses. When no thread can be started,
// it is done on this one.
template <class Work>
auto run_until_stopped(std::string_view name, const std::stop_token& stop, std::chrono::milliseconds patience,
                       const Work& work) {
    struct Outcome {
        std::mutex mutex;
        std::condition_variable_any changed;
        std::optional<std::invoke_result_t<const Work&>> result;
    };
    const auto outcome = std::make_shared<Outcome>();
    const auto finish = [outcome, work] {
        auto result = work();
        const std::scoped_lock lock(outcome->mutex);
        outcome->result = std::move(result);
        outcome->changed.notify_one();
    };
    if (!start_detached_thread(name, finish)) finish();
    std::unique_lock lock(outcome->mutex);
    const auto is_done = [&] { return outcome->result.has_value(); };
    if (!outcome->changed.wait(lock, stop, is_done)) outcome->changed.wait_for(lock, patience, is_done);
    return std::exchange(outcome->result, std::nullopt);
}

// The same with `timeout` from the call on.
template <class Work>
auto run_with_timeout(std::string_view name, std::chrono::milliseconds timeout, const Work& work) {
    std::stop_source now;
    now.request_stop();
    return run_until_stopped(name, now.get_token(), timeout, work);
}

}  // namespace qv::platform
