#include "platform/environment.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace qv::platform {
namespace {

using testing::Contains;
using testing::Not;

TEST(Environment, DistinguishesUnsetEmptyAndInvalid) {
    set_environment("QV_TEST_EMPTY", "");
    set_environment("QV_TEST_BYTES", "\xff/folder");
    set_environment("QV_TEST_TEXT", "grün");
    EXPECT_EQ(environment_bytes("QV_TEST_UNSET"), std::nullopt);
    EXPECT_EQ(environment_text("QV_TEST_EMPTY"), "");
    EXPECT_EQ(environment_bytes("QV_TEST_BYTES"), "\xff/folder");
    EXPECT_EQ(environment_text("QV_TEST_BYTES"), std::nullopt);
    EXPECT_EQ(environment_text("QV_TEST_TEXT"), "grün");
    EXPECT_EQ(environment_bytes("PATH"), std::getenv("PATH"));
}

TEST(Environment, ChildrenGetEveryChange) {
    set_environment("QV_TEST_A", "a=b");
    set_environment("QV_TEST_B", "b");
    remove_environment("QV_TEST_B");
    set_environment("", "nameless");
    set_environment("QV=TEST", "no name");
    const auto entries = child_environment(std::vector<EnvironmentChange>{{"QV_TEST_C", "c"}, {"PATH", {}}});
    EXPECT_THAT(entries, Contains("QV_TEST_A=a=b"));
    EXPECT_THAT(entries, Contains("QV_TEST_C=c"));
    for (const char* gone : {"QV_TEST_B=", "PATH=", "=nameless", "QV=TEST="}) {
        EXPECT_THAT(entries, Not(Contains(testing::StartsWith(gone))));
    }
    EXPECT_NE(environment_bytes("PATH"), std::nullopt);
}

TEST(Environment, MayChangeWhileOthersRead) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([i] {
            const std::string name = "QV_TEST_" + std::to_string(i);
            for (int n = 0; n < 2000; ++n) {
                set_environment(name, std::string(static_cast<std::size_t>(n % 50), 'x'));
                ASSERT_EQ(environment_bytes(name)->size(), static_cast<std::size_t>(n % 50));
                remove_environment(name);
            }
        });
    }
}

}  // namespace
}  // namespace qv::platform
