// Windows that other windows ask this first player to open, on their way through its interface.
//
//     a guest's thread     open(paths)  waits …                         … and has the answer
//     the interface                     take() -> {id, paths}    answer(id, error)
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "base/result.h"
#include "platform/locked.h"

namespace qv::guests {

struct WindowRequest {
    std::uint32_t id = 0;
    std::vector<std::string> paths;  // files and links to show in the window

    static constexpr JsonField json[] = {
        json_field<&WindowRequest::id>("id"),
        json_field<&WindowRequest::paths>("paths"),
    };
};

// Any thread.
class WindowRequests {
public:
    struct Timeouts {
        std::chrono::milliseconds until_taken = std::chrono::seconds(20);
        std::chrono::milliseconds until_answered = std::chrono::minutes(10);
    };
    explicit WindowRequests(Timeouts timeouts) : timeouts_(timeouts) {}

    // Calls `notify` when the request is there to be taken, and waits for the interface's answer. A request
    // that the interface does not take in time is withdrawn.
    Result<> open(std::vector<std::string> paths, const std::function<void()>& notify);

    // The requests that came since the last call, in their order. Each is to be answered.
    std::vector<WindowRequest> take();

    // An empty error means that the window is open. An id that waits for no answer changes nothing.
    void answer(std::uint32_t id, std::string error);

private:
    struct Entry {
        WindowRequest request;
        bool taken = false;
        std::promise<Result<>> answer;
    };
    struct Entries {
        std::vector<Entry> waiting;  // in the order in which they came
        std::uint32_t next_id = 1;
    };
    enum class Which { untaken, any };
    bool withdraw(std::uint32_t id, Which which);

    const Timeouts timeouts_;
    platform::Locked<Entries> entries_;
};

// Those of this process.
WindowRequests& window_requests();

}  // namespace qv::guests
