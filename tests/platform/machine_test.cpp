#include "platform/machine.h"

#include <gtest/gtest.h>

namespace qv::platform {
namespace {

TEST(Machine, CountsTheMemoryThatIsOurs) {
    const auto before = private_memory().value();
    const std::string much(50'000'000, 'x');
    EXPECT_NEAR(static_cast<double>(private_memory().value() - before), 5e7, 1e7) << much.size();
    EXPECT_GT(memory_size(), private_memory().value());
}

}  // namespace
}  // namespace qv::platform
