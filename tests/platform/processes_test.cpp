#include "platform/processes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "platform/environment.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

TEST(Processes, Basic) {
    auto done = run_program({.program = "/bin/sh",
                             .arguments = {"-c", "echo \"$1\"; echo $X >&2; exit 3", "sh", "a b"},
                             .environment = {{"X", "5"}}});
    ASSERT_TRUE(done) << done.error().message();
    EXPECT_EQ(done->exit_code, 3);
    EXPECT_EQ(done->output, "a b\n");
    EXPECT_EQ(done->errors, "5\n");
}
}  // namespace
}  // namespace qv::platform
