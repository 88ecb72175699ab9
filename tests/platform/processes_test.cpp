#include "platform/processes.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "tests/support/eventually.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::played_part;
using test::say;
using test::SecondProcess;
using test::TemporaryFolder;

Command shell(std::string script) { return {.program = "/bin/sh", .arguments = {"-c", std::move(script)}}; }

TEST(Processes, ArgumentsEnvironmentFolderAndOutputsArriveExactly) {
    const TemporaryFolder folder;
    set_environment("QV_TEST_KEPT", "kept");
    set_environment("QV_TEST_GONE", "gone");
    Command command =
        shell(R"(printf '[%s]' "$@" "$QV_TEST_KEPT" "$QV_TEST_NEW" "${QV_TEST_GONE-unset}" "$PWD"; cat >&2)");
    const std::vector<std::string> awkward{"sh", "", "a b", "\"q\" 'q'", "%s*$HOME", "-n", "\xff"};
    command.arguments.insert(command.arguments.end(), awkward.begin(), awkward.end());
    command.environment = {{"QV_TEST_NEW", "new"}, {"QV_TEST_GONE", std::nullopt}};
    command.folder = folder.path();
    const auto finished = run_program(command);
    ASSERT_TRUE(finished) << finished.error().message();
    EXPECT_EQ(finished->output,
              "[][a b][\"q\" 'q'][%s*$HOME][-n][\xff][kept][new][unset][" + folder.path().native() + "]");
    EXPECT_EQ(finished->errors, "");
    EXPECT_EQ(finished->exit_code, 0);
}

TEST(Processes, ExitCodesTellHowItEnded) {
    EXPECT_EQ(run_program(shell("exit 3"))->exit_code, 3);
    EXPECT_EQ(run_program(shell("kill -TERM $$"))->exit_code, 128 + SIGTERM);
}

TEST(Processes, WhatCannotStartFailsWithTheSystemsWords) {
    const TemporaryFolder folder;
    ASSERT_TRUE(create_file(folder / "text", "no program"));
    const auto missing = start_program({.program = folder / "missing"});
    ASSERT_FALSE(missing);
    EXPECT_EQ(missing.error().message(), "No such file or directory (os error 2)");
    EXPECT_EQ(start_program({.program = folder / "text"}).error().kind(), ErrorKind::access_denied);
    EXPECT_EQ(start_program({.program = "/bin/true", .folder = folder / "missing"}).error().kind(),
              ErrorKind::not_found);
}

TEST(Processes, BothOutputsAreReadAtTheSameTime) {
    const auto finished = run_program(shell("head -c 3000000 /dev/zero >&2; head -c 2000000 /dev/zero"));
    ASSERT_TRUE(finished);
    EXPECT_EQ(finished->output.size(), 2'000'000U);
    EXPECT_EQ(finished->errors.size(), 3'000'000U);
}

TEST(Processes, InheritNothingButTheStandardStreams) {
    ::signal(SIGPIPE, SIG_IGN);
    const int careless = ::open("/dev/null", O_RDONLY);  // as libraries open files, without close-on-exec
    const auto finished = run_program(shell("ls /proc/$$/fd; grep SigIgn /proc/$$/status; ulimit -n"));
    ::close(careless);
    ASSERT_TRUE(finished);
    EXPECT_THAT(finished->output, testing::StartsWith("0\n1\n2\nSigIgn:\t0000000000000000\n"));
}

// Closing a file waits for its disk, which may be silent, so a child must not have it even for a moment.
TEST(Processes, AreMadeByAThreadThatHasNoneOfOurFiles) {
    const TemporaryFolder folder;
    ASSERT_TRUE(create_file(folder / "film", ""));
    const auto film = File::open(folder / "film", OpenFor::reading);
    ASSERT_TRUE(film);
    ASSERT_EQ(run_program(shell("exit 0"))->exit_code, 0);
    std::map<std::string, bool> has_film;  // by the thread's name
    for (const auto& thread : fs::directory_iterator("/proc/self/task")) {
        bool& found = has_film[std::string(trim(read_file(thread.path() / "comm").value()))];
        for (const auto& open : fs::directory_iterator(thread.path() / "fd")) {
            std::error_code gone;
            found = found || fs::read_symlink(open, gone) == folder / "film";
        }
    }
    ASSERT_TRUE(has_film.contains("qv-launcher"));
    EXPECT_FALSE(has_film["qv-launcher"]);
    EXPECT_EQ(std::ranges::count_if(has_film, [](const auto& thread) { return thread.second; }),
              std::ssize(has_film) - 1);
}

TEST(Processes, StartAlsoWhereStandardInputIsClosed) {
    if (played_part() == "daemon") {
        ::close(STDIN_FILENO);
        prepare_to_start_programs();
        const auto finished = run_program(shell("echo started"));
        say(finished ? std::string(trim(finished->output)) : finished.error().message());
        test::wait_to_be_killed();
    }
    SecondProcess daemon("daemon");
    EXPECT_EQ(daemon.heard(), "started");
}

TEST(Processes, LinesEndWithOrWithoutACarriageReturn) {
    Command command =
        shell("printf 'one\\r\\n\\ntwo\\rthree\\n'; head -c 20000 /dev/zero | tr '\\0' x; printf '\\nlast'");
    command.output = Stream::pipe;
    auto started = start_program(command);
    ASSERT_TRUE(started);
    std::vector<std::string> lines;
    while (auto line = started->output.next_line()) lines.push_back(*line);
    EXPECT_THAT(lines, testing::ElementsAre("one", "", "two\rthree", std::string(20000, 'x'), "last"));
}

TEST(Processes, PipedInputReachesTheProgramUntilItIsClosed) {
    Command command{.program = "/bin/cat", .input = Stream::pipe, .output = Stream::pipe};
    auto started = start_program(command);
    ASSERT_TRUE(started);
    ASSERT_TRUE(started->input.write("asked\n"));
    EXPECT_EQ(started->output.next_line(), "asked");
    started->input = {};
    EXPECT_EQ(started->output.next_line(), std::nullopt);
    EXPECT_EQ(started->process.wait(), 0);
}

TEST(Processes, KillingEndsTheWholeGroupAndIsHarmlessLater) {
    Command command = shell("sleep 100 & echo ready; sleep 100");
    command.output = Stream::pipe;
    auto started = start_program(command);
    ASSERT_TRUE(started);
    EXPECT_EQ(started->output.next_line(), "ready");
    EXPECT_EQ(started->process.wait_before(0s), std::nullopt);
    std::jthread waiting([process = started->process] { EXPECT_EQ(process.wait(), 128 + SIGKILL); });
    started->process.kill();
    EXPECT_EQ(started->output.next_line(), std::nullopt);  // nobody holds the pipe any more
    EXPECT_EQ(started->process.wait(), 128 + SIGKILL);
    started->process.kill();
}

TEST(Processes, WhatAProgramLeavesBehindDoesNotHoldUpItsCaller) {
    const auto finished = run_program(shell("sleep 100 & echo done"));
    ASSERT_TRUE(finished);
    EXPECT_EQ(finished->output, "done\n");
}

TEST(Processes, OneThatTakesTooLongIsEndedWithAllThatItHasStarted) {
    const TemporaryFolder folder;
    Command command = shell("sleep 100 & echo $! >started; while :; do echo busy; sleep 0.01; done");
    command.folder = folder.path();
    EXPECT_EQ(run_program(command, 500ms).error().kind(), ErrorKind::timed_out);
    const auto started = parse_number<std::uint32_t>(trim(read_file(folder / "started").value()));
    EXPECT_TRUE(wait_for_process(started.value(), 5s));
}

TEST(Processes, OutliveTheThreadThatStartedThem) {
    std::optional<Started> started;
    std::thread([&] { started = start_program(shell("sleep 100")).value(); }).join();
    EXPECT_EQ(started->process.wait_before(100ms), std::nullopt);
}

TEST(Processes, DieWithThePlayerUnlessTheirLifeIsTheirOwn) {
    if (played_part() == "player") {
        Command sleep{.program = "/bin/sleep", .arguments = {"100"}};
        const auto bound = start_program(sleep);
        sleep.life = Life::on_its_own;
        const auto unbound = start_program(sleep);
        say(std::to_string(bound->process.id()));
        say(std::to_string(unbound->process.id()));
        test::wait_to_be_killed();
    }
    SecondProcess player("player");
    const auto bound = parse_number<std::uint32_t>(player.heard().value());
    const auto unbound = parse_number<std::uint32_t>(player.heard().value());
    EXPECT_FALSE(wait_for_process(*bound, 0s));
    ::kill(static_cast<pid_t>(player.process().id()), SIGKILL);  // it alone, as in a crash
    EXPECT_TRUE(wait_for_process(*bound, 5s));
    EXPECT_FALSE(wait_for_process(*unbound, 50ms));
    ::kill(static_cast<pid_t>(*unbound), SIGKILL);
}

TEST(Processes, LettingGoOfOneEndsAndForgetsIt) {
    std::uint32_t id = 0;
    {
        const auto started = start_program(shell("sleep 100"));
        id = started->process.id();
    }
    EXPECT_TRUE(wait_for_process(id, 5s));
    EXPECT_TRUE(test::eventually([&] { return !path_exists("/proc/" + std::to_string(id)); }));
}

TEST(Processes, ManyThreadsStartManyPrograms) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([i] {
            for (int n = 0; n < 20; ++n) {
                const std::string text = std::to_string(i * 100 + n);
                const auto finished = run_program({.program = "/bin/echo", .arguments = {text}});
                ASSERT_TRUE(finished) << finished.error().message();
                EXPECT_EQ(finished->output, text + "\n");
            }
        });
    }
}

TEST(Processes, AProgramThatIsStillBeingClosedStartsAMomentLater) {
    const TemporaryFolder folder;
    ASSERT_TRUE(copy_plain_file("/bin/true", folder / "fresh"));
    const int writer = ::open((folder / "fresh").c_str(), O_WRONLY | O_CLOEXEC);
    std::jthread closing([&] {
        std::this_thread::sleep_for(50ms);
        ::close(writer);
    });
    const auto finished = run_program({.program = folder / "fresh"});
    EXPECT_TRUE(finished) << finished.error().message();
}

TEST(Processes, AnyIdCanBeWaitedFor) {
    EXPECT_FALSE(wait_for_process(process_id(), 0s));
    for (const std::uint32_t none : {0U, 2'000'000'000U, 4'294'967'295U})
        EXPECT_TRUE(wait_for_process(none, 0s));
    const auto started = start_program(shell("exit 0"));
    EXPECT_TRUE(wait_for_process(started->process.id(), 5s));  // ended, and not yet asked for its exit code
}

}  // namespace
}  // namespace qv::platform
