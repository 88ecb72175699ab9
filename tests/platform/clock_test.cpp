#include "platform/clock.h"

#include <gtest/gtest.h>

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

TEST(Deadline, HoldsAnySpan) {
    for (const Deadline never : {Deadline(std::chrono::hours::max()), Deadline(std::chrono::years(300)),
                                 Deadline(Clock::duration::max()), Deadline::never()}) {
        EXPECT_TRUE(never.is_never());
        EXPECT_FALSE(never.passed());
    }
    for (const Deadline past : {Deadline(0s), Deadline(-5s), Deadline(std::chrono::hours::min())}) {
        EXPECT_TRUE(past.passed());
        EXPECT_EQ(past.remaining(), 0s);
    }
    EXPECT_FALSE(Deadline(1h).passed());
    EXPECT_GT(Deadline(1h).remaining(), 59min);
}

}  // namespace
}  // namespace qv::platform
