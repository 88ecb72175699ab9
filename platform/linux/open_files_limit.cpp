#include "platform/linux/open_files_limit.h"

#include <algorithm>

#include "platform/program.h"

namespace qv::platform {

const rlimit& original_open_files_limit() {
    static const rlimit original = [] {
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        return limit;
    }();
    return original;
}

void raise_open_files_limit() {
    constexpr rlim_t plenty = 1 << 20;
    rlimit limit = original_open_files_limit();
    limit.rlim_cur = std::max(limit.rlim_cur, std::min(limit.rlim_max, plenty));
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

std::size_t open_files_limit() {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_cur;
}

}  // namespace qv::platform
