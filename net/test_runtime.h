// A runtime of one thread with a clock of its own, for tests.
//
//     TEST(Retry, GivesUpAfterAnHour) {
//         TestRuntime runtime;
//         block_on(retry_for_an_hour());                     // takes a millisecond
//         EXPECT_GE(net::now() - start, 1h);
//     }
//
// As long as it lives, tasks that this thread spawns belong to it and run while the thread is in block_on().
// Whenever every task waits, the clock jumps to the next timer. It stands still while a blocking job runs,
// and data on the way between sockets of the same test arrives first; it does not wait for other threads or
// programs. Destroying it ends all its tasks and waits for its blocking jobs.
#pragma once

#include <memory>

namespace qv::net {

namespace detail {
class Runtime;
}

class TestRuntime {
public:
    TestRuntime();
    ~TestRuntime();
    TestRuntime(const TestRuntime&) = delete;
    TestRuntime& operator=(const TestRuntime&) = delete;

private:
    std::unique_ptr<detail::Runtime> runtime_;
};

}  // namespace qv::net
