// A test that needs a second process runs itself once more and plays another part there:
//
//     TEST(Lock, EndsWithItsProcess) {
//         if (played_part() == "holder") {
//             auto lock = …;
//             say("locked");
//             wait_to_be_killed();
//         }
//         SecondProcess holder("holder");
//         EXPECT_EQ(holder.heard(), "locked");
//         holder.process().kill();
//         …
//     }
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <optional>
#include <string>

#include "platform/environment.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

inline std::string played_part() { return platform::environment_text("QV_TEST_PART").value_or(""); }

inline void say(const std::string& text) {
    std::printf("\nsaid:%s\n", text.c_str());
    std::fflush(stdout);
}

[[noreturn]] inline void wait_to_be_killed() {
    for (;;) ::pause();
}

class SecondProcess {
public:
    explicit SecondProcess(const std::string& part, std::vector<platform::EnvironmentChange> environment = {})
        : started_(start(part, std::move(environment))) {}

    // The next text that it says; nothing once it has ended.
    std::optional<std::string> heard() {
        while (auto line = started_.output.next_line()) {
            if (line->starts_with("said:")) return line->substr(5);
        }
        return std::nullopt;
    }

    const platform::Process& process() const { return started_.process; }

private:
    platform::Started start(const std::string& part, std::vector<platform::EnvironmentChange> environment) {
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        environment.push_back({"QV_TEST_PART", part});
        environment.push_back({"TMPDIR", temporary_.path().native()});
        return platform::start_program({.program = platform::program_path().value(),
                                        .arguments = {std::string("--gtest_filter=") +
                                                      test->test_suite_name() + "." + test->name()},
                                        .environment = std::move(environment),
                                        .output = platform::Stream::pipe,
                                        .errors = platform::Stream::same})
            .value();
    }

    TemporaryFolder temporary_;  // a process that is killed leaves its own temporary folders behind in here
    platform::Started started_;
};

}  // namespace qv::test
