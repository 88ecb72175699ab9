// Sets of tasks, named tasks, bounded blocking work and values built once.
#include <gmock/gmock.h>
#include <pthread.h>

#include <future>

#include "net/blocking.h"
#include "net/named_task.h"
#include "net/once_cell.h"
#include "net/task_set.h"
#include "net/test_runtime.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/results.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// `held` stands for what a task owns; a negative value is a failure.
Task<Result<int>> value_after(Clock::duration span, int value,
                              [[maybe_unused]] std::shared_ptr<int> held = nullptr) {
    co_await sleep_for(span);
    if (value < 0) co_return fail("no luck");
    co_return value;
}

Task<> throw_at_once() {
    throw std::runtime_error("broken");
    co_return;
}

TEST(TaskSet, ReturnsResultsAsTheyComeAndLosesNoneToATimeOut) {
    TestRuntime runtime;
    TaskSet<Result<int>> set;
    for (const int value : {3, 1, 4}) set.add(value_after(value * 1s, value));
    EXPECT_FALSE(set.try_next());
    EXPECT_FALSE(block_on(with_timeout(500ms, set.next())));
    EXPECT_EQ(block_on(set.next()).value(), 1);
    set.add(value_after(1s, 2));
    EXPECT_EQ(set.size(), 3u);
    EXPECT_EQ(block_on(set.wait_next()), 2);
    block_on(sleep_for(1h));
    EXPECT_EQ(set.try_next().value(), 3);
    EXPECT_EQ(block_on(set.next()).value(), 4);
    EXPECT_FALSE(block_on(set.next()));
    EXPECT_EQ(block_on(race(set.wait_next(), sleep_for(1h))).index(), 1u);
}

TEST(TaskSet, RethrowsAndAbortsWhatIsLeft) {
    TaskSet<> failing;
    failing.add(throw_at_once());
    EXPECT_THROW(block_on(failing.next()), std::runtime_error);
    EXPECT_TRUE(failing.empty());

    const auto held = std::make_shared<int>();
    {
        TaskSet<Result<int>> set;
        for (int i = 0; i < 128; ++i) set.add(value_after(1h, i, held));
    }
    EXPECT_TRUE(test::eventually([&] { return held.use_count() == 1; }));
}

Task<Result<>> work(Clock::duration span, int value, std::shared_ptr<int> held = nullptr) {
    QV_CO_TRY(co_await value_after(span, value, held));
    co_return Result<>();
}

TEST(NamedTask, LogsItsFailureButNotItsCancellation) {
    TestRuntime runtime;
    const CancelToken token;
    const auto held = std::make_shared<int>();
    testing::internal::CaptureStderr();
    const auto lasting = spawn_named("test", "lasting", token, work(1h, 0, held));
    {
        const CancelGuard guard(token);
        block_on(spawn_named("test", "failing", token, work(1s, -1)).ended());
        EXPECT_FALSE(lasting.is_finished());
    }
    const auto begin = now();
    block_on(lasting.ended());
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::MatchesRegex("[0-9:.]+ .test. ERROR failing finished with error: no luck\n"));
    EXPECT_EQ(now(), begin);
    EXPECT_EQ(held.use_count(), 1);
}

TEST(RunBlocking, AJobKeepsItsPermitAndItsDataWhenItsTaskIsDropped) {
    Semaphore permits(1);
    std::promise<void> begun, release;
    const auto buffer = std::make_shared<int>();
    const auto task = spawn(run_blocking(permits, [&, buffer] {
        begun.set_value();
        release.get_future().wait();
    }));
    begun.get_future().wait();
    task.abort();
    block_on(task.ended());
    EXPECT_FALSE(permits.try_acquire());
    EXPECT_EQ(buffer.use_count(), 2);

    release.set_value();
    EXPECT_EQ(block_on(run_blocking(permits, [&] { return buffer.use_count(); })), 1);
    EXPECT_EQ(test::failure_of(block_on(run_blocking(permits, []() -> Result<> { return fail("disk"); }))),
              "disk");
}

void set_default_stack_size(std::size_t bytes) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, bytes);
    ASSERT_EQ(pthread_setattr_default_np(&attributes), 0);
    pthread_attr_destroy(&attributes);
}

TEST(RunBlocking, AJobWithoutAThreadFailsAlone) {
    test::run_in_fresh_process([] {
        start_net_runtime();
        const Semaphore permits(1);
        set_default_stack_size(std::size_t{1} << 60);
        EXPECT_THAT(test::failure_of(block_on(run_blocking(permits, [] {}))), HasSubstr("no new thread"));
        set_default_stack_size(8 << 20);
        EXPECT_OK(block_on(run_blocking(permits, [] {})));
    });
}

TEST(OnceCell, OneBuilderAtATimeUntilOneSucceeds) {
    TestRuntime runtime;
    const OnceCell<int> cell;
    const auto [dropped, failed, built, late] = block_on(
        join(with_timeout(1s, cell.get_or_build(value_after(1h, 1))), cell.get_or_build(value_after(1s, -1)),
             cell.get_or_build(value_after(1s, 3)), cell.get_or_build(value_after(0s, 4))));
    EXPECT_EQ(test::failure_of(dropped), "timed out");
    EXPECT_EQ(test::failure_of(failed), "no luck");
    EXPECT_EQ(built, 3);
    EXPECT_EQ(late, 3);
}

}  // namespace
}  // namespace qv::net
