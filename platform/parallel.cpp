#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "platform/threads.h"

namespace qv::platform {

void in_parallel(std::uint32_t count, const std::function<void(std::uint32_t)>& work) {
    std::atomic<std::uint32_t> next = 0;
    const auto take_part = [&] {
        for (std::uint32_t index = next++; index < count; index = next++) work(index);
    };
    const unsigned processors = std::thread::hardware_concurrency();
    const unsigned threads = std::min({processors == 0 ? 4U : processors, 16U, count});
    std::vector<std::jthread> helpers;
    for (unsigned started = 1; started < threads; ++started) {
        auto helper = platform::start_thread("qv-parallel", take_part);
        if (!helper) break;
        helpers.push_back(std::move(*helper));
    }
    take_part();
}

}  // namespace qv::platform
