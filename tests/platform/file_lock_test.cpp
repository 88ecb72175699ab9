#include "platform/file_lock.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <thread>

#include "platform/files.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

class FileLocks : public testing::Test {
protected:
    ErrorKind exclusive() { return kind(FileLock::try_exclusive(path_)); }
    ErrorKind shared() { return kind(FileLock::try_shared(path_)); }
    static ErrorKind kind(const Result<FileLock>& lock) { return lock ? granted : lock.error().kind(); }
    static constexpr ErrorKind granted = ErrorKind::other;

    test::TemporaryFolder folder_;
    const std::filesystem::path path_ = folder_ / "lock";
};

TEST_F(FileLocks, KeepOutOtherLocksOfTheSameProcess) {
    {
        const auto holder = FileLock::try_exclusive(path_);
        EXPECT_EQ(exclusive(), ErrorKind::busy);
        EXPECT_EQ(shared(), ErrorKind::busy);
        EXPECT_TRUE(FileLock::is_held(path_));
        EXPECT_FALSE(FileLock::is_shared(path_));
    }
    const auto one = FileLock::shared(path_);
    const auto two = FileLock::shared(path_);
    EXPECT_EQ(shared(), granted);
    EXPECT_EQ(exclusive(), ErrorKind::busy);
    EXPECT_FALSE(FileLock::is_held(path_));
    EXPECT_TRUE(FileLock::is_shared(path_));
    EXPECT_FALSE(FileLock::is_held(folder_ / "missing"));
    EXPECT_FALSE(path_exists(folder_ / "missing"));
    EXPECT_EQ(FileLock::try_exclusive(folder_ / "missing" / "lock").error().kind(), ErrorKind::not_found);
}

TEST_F(FileLocks, EndWithTheirProcessHoweverItEnds) {
    if (test::played_part() == "holder") {
        const auto lock = FileLock::try_exclusive(environment_text("QV_TEST_FILE").value());
        // A program that outlives us must not keep the lock.
        const auto heir =
            start_program({.program = "/bin/sleep", .arguments = {"100"}, .life = Life::on_its_own});
        test::say(std::to_string(heir->process.id()));
        test::wait_to_be_killed();
    }
    test::SecondProcess holder("holder", {{"QV_TEST_FILE", path_.native()}});
    const int heir = std::stoi(holder.heard().value());
    EXPECT_EQ(exclusive(), ErrorKind::busy);
    holder.process().kill();
    EXPECT_TRUE(FileLock::exclusive(path_));
    ::kill(heir, SIGKILL);
}

TEST_F(FileLocks, WaitUntilTheirTimeout) {
    auto holder = std::make_optional(FileLock::try_exclusive(path_).value());
    const auto start = Clock::now();
    EXPECT_EQ(FileLock::exclusive_before(path_, 50ms).error().kind(), ErrorKind::busy);
    EXPECT_GE(Clock::now() - start, 50ms);
    std::jthread releasing([&] {
        std::this_thread::sleep_for(50ms);
        holder.reset();
    });
    EXPECT_TRUE(FileLock::exclusive_before(path_, 10s));
}

TEST_F(FileLocks, BecomeSharedWithoutLettingAnybodyIn) {
    auto holder = FileLock::try_exclusive(path_).value();
    std::atomic<bool> got_in = false;
    std::jthread waiting([&] {
        const auto lock = FileLock::exclusive(path_);
        got_in = true;
    });
    std::this_thread::sleep_for(20ms);  // it stands at the door now
    ASSERT_TRUE(holder.become_shared());
    EXPECT_EQ(shared(), granted);
    EXPECT_FALSE(got_in);
    { const auto gone = std::move(holder); }
}

TEST_F(FileLocks, SeeTheRecordLocksOfOtherPrograms) {
    if (test::played_part() == "database") {
        const int file = ::open(environment_text("QV_TEST_FILE").value().c_str(), O_RDWR);
        struct flock first_byte {};
        first_byte.l_type = F_WRLCK;
        first_byte.l_len = 1;
        test::say(::fcntl(file, F_SETLK, &first_byte) == 0 ? "locked" : "failed");
        test::wait_to_be_killed();
    }
    ASSERT_TRUE(create_file(path_, "x"));
    test::SecondProcess database("database", {{"QV_TEST_FILE", path_.native()}});
    ASSERT_EQ(database.heard(), "locked");
    EXPECT_TRUE(FileLock::is_held(path_));
    EXPECT_EQ(exclusive(), ErrorKind::busy);
}

}  // namespace
}  // namespace qv::platform
