// Waiting for what another thread or process is about to do:  ASSERT_TRUE(eventually([&] { return done; }));
#pragma once

#include <chrono>
#include <thread>

namespace qv::test {

// Whether the condition held before the timeout, which is long enough for a machine under load.
template <class Condition>
[[nodiscard]] bool eventually(Condition condition,
                              std::chrono::milliseconds timeout = std::chrono::seconds(30)) {
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    while (!condition()) {
        if (std::chrono::steady_clock::now() >= deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
}

}  // namespace qv::test
