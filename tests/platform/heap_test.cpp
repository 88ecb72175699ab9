#include "platform/heap.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/machine.h"

namespace qv::platform {
namespace {

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which bring heaps of their own
TEST(Heap, ReleasesWhatWasFreedBetweenBlocksInUseAndLeavesThoseAlone) {
    constexpr std::size_t block_size = 50'000;
    constexpr std::size_t kept_every = 100;
    std::vector<std::string> blocks(2000, std::string(block_size, 'x'));
    for (std::size_t i = 0; i < blocks.size(); ++i)
        if (i % kept_every != 0) std::string().swap(blocks[i]);

    const auto before = private_memory().value();
    release_free_memory();
    EXPECT_LT(private_memory().value() + blocks.size() * block_size / 2, before);
    for (std::size_t i = 0; i < blocks.size(); i += kept_every)
        EXPECT_EQ(blocks[i].find_first_not_of('x'), std::string::npos);
}
#endif

}  // namespace
}  // namespace qv::platform
