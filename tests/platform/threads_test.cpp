#include "platform/threads.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <stdexcept>

#include "platform/word_wait.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

TEST(Threads, AreNamedAndSurviveWhatTheirWorkThrows) {
    std::string name(16, '\0');
    start_thread("mpv-preview-render", [&] {
        ::pthread_getname_np(::pthread_self(), name.data(), name.size());
        throw std::runtime_error("lost");
    })->join();
    EXPECT_STREQ(name.c_str(), "mpv-preview-ren");
}

TEST(Threads, ThatCannotStartSayWhy) {
    pthread_attr_t before;
    ::pthread_getattr_default_np(&before);
    pthread_attr_t greedy = before;
    ::pthread_attr_setstacksize(&greedy, std::size_t{1} << 50);  // more than any machine has
    ::pthread_setattr_default_np(&greedy);
    const auto thread = start_thread("qv-none", [] {});
    ::pthread_setattr_default_np(&before);
    ASSERT_FALSE(thread);
    EXPECT_EQ(thread.error().message(), "no new thread: Resource temporarily unavailable (os error 11)");
}

TEST(Threads, ReturnFromTheBackgroundAsTheyWereAndTakeNoOtherThere) {
    start_thread("qv-background", [] {
        const auto now = [] {
            return std::pair(::sched_getscheduler(0), ::syscall(SYS_ioprio_get, 1, 0) >> 13);
        };
        const auto before = now();
        {
            const BackgroundMode outer;
            const auto inside = now();
            EXPECT_EQ(inside, std::pair(SCHED_BATCH, 3L));
            start_thread("qv-other", [&] { EXPECT_EQ(now(), before); })->join();
            { const BackgroundMode inner; }
            EXPECT_EQ(now(), inside);
        }
        EXPECT_EQ(now(), before);
    })->join();
}

TEST(WordWait, EndsByAChangeOrAtTheDeadline) {
    std::atomic<std::uint32_t> word = 1;
    EXPECT_TRUE(wait_while_equal(word, 2, Deadline::never()));
    const auto start = Clock::now();
    EXPECT_FALSE(wait_while_equal(word, 1, 10ms));
    EXPECT_GE(Clock::now() - start, 10ms);
}

TEST(WordWait, MissesNoWakeUp) {
    std::atomic<std::uint32_t> ping = 0;
    std::atomic<std::uint32_t> pong = 0;
    constexpr std::uint32_t rounds = 20'000;
    std::jthread other([&] {
        for (std::uint32_t n = 0; n < rounds; ++n) {
            while (ping.load() == n) EXPECT_TRUE(wait_while_equal(ping, n, 10s));
            pong.store(n + 1);
            wake_one(pong);
        }
    });
    for (std::uint32_t n = 0; n < rounds; ++n) {
        ping.store(n + 1);
        wake_one(ping);
        while (pong.load() == n) EXPECT_TRUE(wait_while_equal(pong, n, 10s));
    }
}

}  // namespace
}  // namespace qv::platform
