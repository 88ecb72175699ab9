#include "platform/parallel.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

namespace qv::platform {
namespace {

bool does_each_once(std::uint32_t count) {
    std::vector<std::atomic<int>> calls(count);
    in_parallel(count, [&](std::uint32_t index) { ++calls[index]; });
    return std::ranges::all_of(calls, [](const auto& called) { return called == 1; });
}

TEST(InParallel, DoesEachOnce) {
    for (const std::uint32_t count : {0U, 1U, 3U, 1000U}) EXPECT_TRUE(does_each_once(count)) << count;
}

#if !defined(__SANITIZE_ADDRESS__)  // which needs the address space itself
bool leave_no_room_for_threads() {
    std::string pages;
    std::ifstream("/proc/self/statm") >> pages;
    const rlim_t used = std::stoul(pages) * static_cast<rlim_t>(sysconf(_SC_PAGESIZE));
    const rlimit limit{used + (1 << 20), RLIM_INFINITY};
    if (setrlimit(RLIMIT_AS, &limit) != 0) return false;
    try {
        std::thread([] {}).join();
        return false;
    } catch (const std::system_error&) {
        return true;
    }
}

TEST(InParallelDeathTest, DoesAllWithoutFurtherThreads) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(std::_Exit(!leave_no_room_for_threads() ? 2
                           : does_each_once(100)        ? 0
                                                        : 1),
                testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace qv::platform
