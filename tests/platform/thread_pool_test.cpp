#include "platform/thread_pool.h"
#include "tests/support/eventually.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <latch>
#include <thread>

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

TEST(ThreadPool, EveryJobRunsAtOnceHoweverManyWait) {
    ThreadPool pool("many");
    std::latch all_run(50);
    std::latch all_ended(50);
    for (int i = 0; i < 50; ++i) {
        ASSERT_TRUE(pool.run([&] {
            all_run.arrive_and_wait();  // would hang if any job had to queue behind another
            all_ended.count_down();
        }));
    }
    all_ended.wait();
}

TEST(ThreadPool, KeepsAThreadForTheNextJobAndLetsItGoLater) {
    ThreadPool pool("a name that is too long", 50ms);
    std::string name;
    const auto run_one = [&] {
        std::promise<pthread_t> thread;
        auto result = thread.get_future();
        EXPECT_TRUE(pool.run([&] {
            char text[16];
            pthread_getname_np(pthread_self(), text, sizeof text);
            name = text;
            thread.set_value(pthread_self());
        }));
        return result.get();
    };
    const auto count_threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    const auto before = count_threads();
    run_one();
    EXPECT_EQ(name, "a name that is ");
    EXPECT_TRUE(test::eventually([&] { return count_threads() <= before; }));  // the thread ends by itself
    run_one();  // and a new one starts when there is work again
}

TEST(ThreadPool, NoJobIsLostWhileThreadsComeAndGo) {
    ThreadPool pool("churn", 0ms);
    constexpr int jobs = 2000;
    std::atomic<int> ran = 0;
    std::latch all(jobs);
    for (int i = 0; i < jobs; ++i) {
        ASSERT_TRUE(pool.run([&] {
            ++ran;
            all.count_down();
        }));
    }
    all.wait();
    EXPECT_EQ(ran, jobs);
}

}  // namespace
}  // namespace qv::platform
