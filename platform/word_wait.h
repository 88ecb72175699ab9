// Sleeping until a 32-bit word changes: the smallest way for one thread to wake another.
//
//     wake.fetch_add(1); wake_one(wake);                       // the one that has news
//     wait_while_equal(wake, seen, 50ms); seen = wake.load();  // the one that waits for it
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

namespace qv::platform {

// Returns at once when the word differs from `value`, otherwise when it is woken or the deadline passes;
// false for the deadline. It may also wake up for no reason: look at the word again. A change made before a
// wake-up is never missed.
bool wait_while_equal(const std::atomic<std::uint32_t>& word, std::uint32_t value, Deadline deadline);

void wake_one(const std::atomic<std::uint32_t>& word);

}  // namespace qv::platform
