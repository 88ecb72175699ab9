// Writing to a descriptor of any kind. For platform/linux only.
#pragma once

#include <unistd.h>

#include <cerrno>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::platform {

// Writes everything or fails, at the descriptor's own position: the system may take only a part at a time.
inline Result<> write_all(int descriptor, ByteView bytes) {
    while (!bytes.empty()) {
        const ssize_t count = uninterrupted([&] { return ::write(descriptor, bytes.data(), bytes.size()); });
        if (count < 0) return fail_system(errno);
        bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
    return {};
}

}  // namespace qv::platform
