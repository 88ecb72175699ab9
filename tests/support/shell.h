// Lines for a shell, mostly xdotool's keys and windows:  shell("xdotool search --sync --name Player key q");
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/processes.h"

namespace qv::test {

// What the line writes. It must succeed within a minute: xdotool would wait for ever for a window that does
// not come.
inline std::string shell(const std::string& line) {
    const auto done =
        platform::run_program({.program = "/usr/bin/timeout", .arguments = {"60", "/bin/sh", "-c", line}})
            .value();
    EXPECT_EQ(done.exit_code, 0) << line << ": " << done.errors;
    return done.output;
}

}  // namespace qv::test
