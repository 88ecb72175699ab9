#include "platform/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace qv::platform {
namespace {

using testing::MatchesRegex;

std::string routed;

template <class Work>
std::string written_by(Work work) {
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}

TEST(Log, WritesWarningsAlwaysAndTheRestOnlyWhileVerbose) {
    const auto all = [] {
        log_error("net", "{} lost", 3);
        log_warn("net", "slow");
        log_info("net", "open");
        log_debug("net", "sent");
    };
    const std::string time = "[0-9][0-9]:[0-9][0-9]:[0-9][0-9]\\.[0-9][0-9][0-9] ";
    const std::string quiet = time + "\\[net\\] ERROR 3 lost\n" + time + "\\[net\\] WARN slow\n";
    EXPECT_THAT(written_by(all), MatchesRegex(quiet));
    set_debug_log_enabled(true);
    EXPECT_THAT(written_by(all),
                MatchesRegex(quiet + time + "\\[net\\] INFO open\n" + time + "\\[net\\] DEBUG sent\n"));
    set_debug_log_enabled(false);
    EXPECT_THAT(written_by(all), MatchesRegex(quiet));
}

TEST(Log, SendsOneTargetElsewhereAtEveryLevel) {
    route_log_records("installer", [](LogLevel level, std::string_view message) {
        routed += fmt::format("{} {};", log_level_word(level), message);
    });
    const std::string rest = written_by([] {
        log_debug("installer::feed", "asked");
        log_error("installer", "refused");
        log_line("[installer] a line of its own");
    });
    EXPECT_EQ(routed, "DEBUG asked;ERROR refused;");
    EXPECT_EQ(rest, "[installer] a line of its own\n");
}

TEST(Log, KeepsLinesOfDifferentThreadsWhole) {
    const std::string text(300, 'x');
    const std::string all = written_by([&] {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                for (int n = 0; n < 200; ++n) log_line("{}", text);
            });
        }
    });
    std::string expected;
    for (int n = 0; n < 800; ++n) expected += text + "\n";
    EXPECT_EQ(all, expected);
}

}  // namespace
}  // namespace qv::platform
