// Waiting for a descriptor.
#pragma once

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <span>

#include "platform/clock.h"

namespace qv::platform {

// Waits until one of them is ready; false when the deadline came first. Their `revents` say which.
inline bool wait_until_ready(std::span<pollfd> descriptors, Deadline deadline) {
    for (;;) {
        int milliseconds = -1;
        if (!deadline.is_never()) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline.remaining()).count();
            milliseconds = static_cast<int>(std::min<long>(left, INT_MAX));
        }
        const int ready = ::poll(descriptors.data(), descriptors.size(), milliseconds);
        if (ready > 0) return true;
        if (ready == 0 && deadline.passed()) return false;
        if (ready < 0 && errno != EINTR) return false;
    }
}

inline bool wait_until_ready(int descriptor, short events, Deadline deadline) {
    pollfd one{.fd = descriptor, .events = events, .revents = 0};
    return wait_until_ready({&one, 1}, deadline);
}

}  // namespace qv::platform
