// For a test that needs a keyring, one that nobody has to unlock by hand:
//
//     if (rerun_with_keyring()) return;
#pragma once

#include <gtest/gtest.h>

#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::test {

// Runs the present test once more, in a desktop session of its own, and returns true. Returns false in there.
inline bool rerun_with_keyring() {
    if (played_part() == "keyring") return false;
    const TemporaryFolder home;
    const VirtualDisplay display;  // where the keyring asks for its password
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string session =
        std::string("printf password | gnome-keyring-daemon --unlock --components=secrets; ") +
        "exec \"$0\" --gtest_filter=" + test->test_suite_name() + "." + test->name();
    const platform::Finished finished =
        platform::run_program(
            {.program = "/usr/bin/dbus-run-session",
             .arguments = {"--", "/bin/sh", "-c", session, platform::program_path().value()},
             .environment = {{"HOME", home.path().native()},
                             {"XDG_RUNTIME_DIR", home.path().native()},
                             {"XDG_DATA_HOME", home.path().native()},
                             {"QV_TEST_PART", "keyring"}}})
            .value();
    EXPECT_EQ(finished.exit_code, 0) << finished.output << finished.errors;
    return true;
}

// The rest is for such a session.

inline void lock_keyring() {
    const platform::Command lock{
        .program = "/usr/bin/gdbus",
        .arguments = {"call", "--session", "--dest", "org.freedesktop.secrets", "--object-path",
                      "/org/freedesktop/secrets", "--method", "org.freedesktop.Secret.Service.Lock",
                      "['/org/freedesktop/secrets/collection/login']"}};
    EXPECT_EQ(platform::run_program(lock).value().exit_code, 0);
}

// A user who answers every password window, until the result goes: by "p a s s w o r d Return", or by
// "Escape".
[[nodiscard]] inline platform::Started user_at_keyring(const std::string& keys) {
    const std::string answer =
        "xdotool search --onlyvisible --class gcr-prompter windowfocus && xdotool key " + keys;
    return platform::start_program(
               {.program = "/bin/sh", .arguments = {"-c", "while sleep 0.3; do " + answer + "; done"}})
        .value();
}

}  // namespace qv::test
