#include "net/runtime.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <stdexcept>
#include <thread>

#include "net/queue.h"
#include "net/sync.h"
#include "net/test_runtime.h"
#include "tests/support/eventually.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

Task<int> value_after(Clock::duration span, int value) {
    co_await sleep_for(span);
    co_return value;
}

// Counts itself while it lives; stands for the sockets and permits that a task holds.
struct Held {
    explicit Held(std::shared_ptr<std::atomic<int>> count) : held(std::move(count)) { ++*held; }
    Held(Held&&) = default;
    ~Held() {
        if (held) --*held;
    }
    std::shared_ptr<std::atomic<int>> held;
};
Task<> hold_forever(Held held) {
    co_await sleep_until(Clock::time_point::max());
    ADD_FAILURE() << "a cancelled task went on with " << *held.held;
}

Task<int> throw_after_wait(int what) {
    co_await yield_now();
    if (what == 0) throw std::runtime_error("no \"film\"");
    if (what == 1) throw 5;
    co_return what;
}

TEST(Runtime, ReportsHowATaskEnded) {
    TestRuntime runtime;
    const struct {
        int what;
        std::string_view text;
    } cases[] = {{0, R"( panicked with message "no \"film\"")"}, {1, " panicked"}};
    std::vector<JoinHandle<int>> handles;
    for (const auto& [what, text] : cases) handles.push_back(spawn(throw_after_wait(what)));
    for (std::size_t i = 0; i < handles.size(); ++i) {
        const auto ended = block_on(handles[i].result());
        ASSERT_FALSE(ended);
        EXPECT_FALSE(ended.error().is_cancelled());
        EXPECT_TRUE(ended.error().text().starts_with("task ")) << ended.error().text();
        EXPECT_TRUE(ended.error().text().ends_with(cases[i].text)) << ended.error().text();
    }

    auto aborted = spawn(value_after(1h, 1));
    aborted.abort();
    const auto ended = block_on(aborted.result());
    ASSERT_FALSE(ended);
    EXPECT_TRUE(ended.error().is_cancelled());
    EXPECT_TRUE(ended.error().text().ends_with(" was cancelled"));
    EXPECT_EQ(Error(ended.error()).kind(), ErrorKind::cancelled);
}

TEST(Runtime, AnAbortedTaskReleasesWhatItHolds) {
    const auto held = std::make_shared<std::atomic<int>>(0);
    const auto handle = spawn(hold_forever(Held(held)));
    EXPECT_EQ(*held, 1);
    EXPECT_FALSE(handle.is_finished());
    handle.abort();
    EXPECT_FALSE(block_on(handle.result()));
    EXPECT_EQ(*held, 0);
    handle.abort();  // too late, and harmless

    std::vector<AbortOnDrop> owned;
    for (int i = 0; i < 20; ++i) owned.emplace_back(spawn(hold_forever(Held(held))));
    EXPECT_EQ(*held, 20);
    owned.clear();
    EXPECT_TRUE(test::eventually([&] { return *held == 0; }));
}

Task<> wait_for(Notify::Wait wait) { co_await wait; }

TEST(Runtime, ATaskMayOutliveTheNotifyThatItWaitsOn) {
    TestRuntime runtime;
    auto notify = std::make_unique<Notify>();
    std::optional<AbortOnDrop> task(spawn(wait_for(notify->wait())));
    block_on(yield_now());
    auto ended = task->ended();
    task.reset();
    notify.reset();
    EXPECT_TRUE(block_on(with_timeout(1s, std::move(ended))));
}

Task<> finish_detached(OneShotSender<int> answer) {
    co_await sleep_for(1min);
    answer.send(7);
}

TEST(Runtime, AHandleMayOutliveTheRuntimeOfATest) {
    const auto held = std::make_shared<std::atomic<int>>(0);
    std::optional<TestRuntime> runtime(std::in_place);
    const AbortOnDrop task(spawn(hold_forever(Held(held))));
    runtime.reset();
    EXPECT_EQ(*held, 0);
}

TEST(Runtime, ADroppedHandleLeavesTheTaskRunning) {
    TestRuntime runtime;
    OneShot<int> answer;
    spawn(finish_detached(std::move(answer.sender)));
    EXPECT_EQ(block_on(answer.receiver.receive()), 7);
}

// A task can cancel the very thing it belongs to and still finish what it is about to do.
Task<int> abort_itself(std::shared_ptr<std::optional<JoinHandle<int>>> itself, std::shared_ptr<int> reached) {
    co_await yield_now();
    (*itself)->abort();
    *reached = 1;
    co_await yield_now();
    *reached = 2;
    co_return 0;
}

TEST(Runtime, ATaskThatAbortsItselfEndsAtItsNextWait) {
    TestRuntime runtime;
    const auto itself = std::make_shared<std::optional<JoinHandle<int>>>();
    const auto reached = std::make_shared<int>(0);
    *itself = spawn(abort_itself(itself, reached));
    const auto ended = block_on((*itself)->result());
    EXPECT_FALSE(ended);
    EXPECT_EQ(*reached, 1);
    itself->reset();
}

Task<int> one() { co_return 1; }
Task<int> add_many(int count) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += co_await one();
    co_return sum;
}
Task<int> depth(int below) {
    if (below == 0) {
        co_await yield_now();
        co_return 0;
    }
    const int inner = co_await depth(below - 1);
    co_return inner + 1;
}

TEST(Runtime, LongLoopsAndDeepCallsFitTheStack) {
    EXPECT_EQ(block_on(add_many(1'000'000)), 1'000'000);
    EXPECT_EQ(block_on(depth(2'000)), 2'000);
}

Task<> never_wait(Receiver<int> items, Sender<int> again, std::shared_ptr<bool> stop) {
    while (auto item = co_await items.receive()) {
        if (*stop) co_return;
        again.push(*item);
    }
}

TEST(Runtime, ATaskThatAlwaysHasWorkLetsOthersCome) {
    TestRuntime runtime;
    Queue<int> queue;
    queue.sender.push(1);
    const auto stop = std::make_shared<bool>(false);
    auto busy = spawn(never_wait(std::move(queue.receiver), std::move(queue.sender), stop));
    EXPECT_EQ(block_on(one()), 1);  // would never come to its turn
    *stop = true;
    EXPECT_TRUE(block_on(busy.result()));
}

TEST(Runtime, PlainThreadsWaitSideBySide) {
    std::vector<std::jthread> threads;
    std::atomic<int> sum = 0;
    for (int i = 0; i < 8; ++i) threads.emplace_back([&, i] { sum += block_on(value_after(5ms, i)); });
    threads.clear();
    EXPECT_EQ(sum, 28);
    EXPECT_THROW(block_on(throw_after_wait(1)), int);
}

Task<int> block_inside() { co_return block_on(one()); }

TEST(RuntimeDeathTest, AWorkerThatWouldWaitForAWorkerEndsTheProgram) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_DEATH(block_on(block_inside()), "block_on was called from within a task");
}

int fail_on_pool() { throw std::runtime_error("disk"); }

TEST(Runtime, BlockingJobsReportAndWaitForTasks) {
    const auto failed = spawn_blocking(&fail_on_pool);
    EXPECT_TRUE(block_on(failed.result()).error().text().ends_with(R"(with message "disk")"));

    for (const bool virtual_time : {false, true}) {
        std::optional<TestRuntime> runtime;
        if (virtual_time) runtime.emplace();
        // A job may itself wait for a task, also in a test whose clock waits for the job.
        const auto waiting = spawn_blocking([] { return block_on(value_after(20ms, 3)); });
        EXPECT_EQ(block_on(waiting.result()), 3);
    }
}

// --- Time -----------------------------------------------------------------------------------------

Task<> note_after(Clock::duration span, std::shared_ptr<std::vector<int>> order, int number) {
    co_await sleep_for(span);
    order->push_back(number);
}

TEST(Timers, FireInTheOrderOfTheirTimes) {
    TestRuntime runtime;
    const auto order = std::make_shared<std::vector<int>>();
    const auto begin = now();
    std::vector<JoinHandle<>> handles;
    // 499 numbers in a mixed order, every third cancelled.
    for (int i = 1; i < 500; ++i)
        handles.push_back(spawn(note_after(i * 211 % 499 * 1s + 1s, order, i * 211 % 499)));
    block_on(yield_now());
    for (std::size_t i = 0; i < handles.size(); i += 3) handles[i].abort();
    block_on(sleep_for(1h));
    EXPECT_EQ(order->size(), 332u);
    EXPECT_TRUE(std::is_sorted(order->begin(), order->end()));
    EXPECT_EQ(now() - begin, 1h);
}

TEST(Timers, SleepsThatTheClockCannotHoldNeverEnd) {
    TestRuntime runtime;
    const auto forever = with_timeout(std::chrono::hours::max(), value_after(1h, 1));
    const auto result = block_on(with_timeout(1min, sleep_for(std::chrono::hours::max())));
    EXPECT_EQ(result.error().kind(), ErrorKind::timed_out);
}

Task<std::vector<int>> tick_times() {
    Interval ticks(500ms);
    std::vector<int> times;
    const auto begin = now();
    for (const auto work : {0ms, 0ms, 200ms, 1200ms, 0ms, 0ms}) {
        co_await ticks.tick();
        times.push_back(static_cast<int>((now() - begin) / 1ms));
        co_await sleep_for(work);
    }
    co_return times;
}

TEST(Timers, AnIntervalDoesNotMakeUpForLateTicks) {
    TestRuntime runtime;
    EXPECT_EQ(block_on(tick_times()), (std::vector{0, 500, 1000, 1500, 2700, 3200}));
}

TEST(Timers, RealOnesAreNeverEarly) {
    for (const auto span : {100us, 1500us, 3000us}) {
        const auto start = Clock::now();
        block_on(value_after(span, 0));
        EXPECT_GE(Clock::now() - start, span);
    }
}

// --- Race, join, time-outs ------------------------------------------------------------------------

Task<std::string> name_after(Clock::duration span, std::string name) {
    co_await sleep_for(span);
    co_return name;
}
Task<std::size_t> race_three(std::shared_ptr<std::atomic<int>> held) {
    auto first = co_await race(hold_forever(Held(held)), name_after(2s, "two"), value_after(3s, 3));
    EXPECT_EQ(*held, 0) << "a loser outlived the race";
    EXPECT_EQ(std::get<1>(first), "two");
    co_return first.index();
}

TEST(Race, TheFirstWinsAndTheOthersEndThere) {
    TestRuntime runtime;
    EXPECT_EQ(block_on(race_three(std::make_shared<std::atomic<int>>(0))), 1u);
}

Task<int> receive_raced(Receiver<int> left, Receiver<int> right) {
    std::array<int, 2> wins{};
    int sum = 0;
    while (wins[0] + wins[1] < 400) {
        auto first = co_await race(left.receive(), right.receive());
        const auto item = first.index() == 0 ? std::get<0>(first) : std::get<1>(first);
        ++wins[first.index()];
        sum += *item;
    }
    EXPECT_GT(wins[0], 100);
    EXPECT_GT(wins[1], 100);
    while (auto item = left.try_receive()) sum += *item;
    while (auto item = right.try_receive()) sum += *item;
    co_return sum;
}

TEST(Race, ALoserTakesNothingAndChanceIsFair) {
    TestRuntime runtime;
    Queue<int> left, right;
    for (int i = 0; i < 300; ++i) left.sender.push(1), right.sender.push(1);
    EXPECT_EQ(block_on(receive_raced(std::move(left.receiver), std::move(right.receiver))), 600);
}

Task<int> count_first_wins(int rounds) {
    Queue<int> first, second;
    int wins = 0;
    for (int i = 0; i < rounds; ++i) {
        first.sender.push(i);
        second.sender.push(i);
        const auto winner = co_await race_in_order(first.receiver.receive(), second.receiver.receive());
        if (winner.index() == 0) ++wins;
    }
    co_return wins;
}

TEST(Race, InOrderPrefersTheEarlierAlsoWhenTheBudgetRunsOut) {
    TestRuntime runtime;
    EXPECT_EQ(block_on(count_first_wins(1000)), 1000);
}

Task<> join_three() {
    const auto begin = now();
    const auto [number, nothing, name] =
        co_await join(value_after(3s, 3), sleep_for(1s), name_after(2s, "x"));
    EXPECT_EQ(number, 3);
    EXPECT_EQ(name, "x");
    EXPECT_EQ(now() - begin, 3s);
}

TEST(Join, ReturnsAllResultsInTheirOrder) {
    TestRuntime runtime;
    block_on(join_three());
}

Task<> join_with_failure(std::shared_ptr<std::atomic<int>> held) {
    co_await join(hold_forever(Held(held)), throw_after_wait(0));
}

TEST(Join, AnExceptionEndsTheOthersAtOnce) {
    TestRuntime runtime;
    const auto held = std::make_shared<std::atomic<int>>(0);
    EXPECT_THROW(block_on(join_with_failure(held)), std::runtime_error);
    EXPECT_EQ(*held, 0);
}

Task<Result<int>> refuse() { co_return fail("refused", ErrorKind::closed); }

TEST(WithTimeout, DistinguishesATimeOutFromTheOperationsOwnFailure) {
    TestRuntime runtime;
    EXPECT_EQ(block_on(with_timeout(2s, value_after(1s, 4))), 4);
    EXPECT_EQ(block_on(with_timeout(1s, value_after(2s, 4))).error().kind(), ErrorKind::timed_out);
    EXPECT_EQ(block_on(with_timeout(1s, refuse())).error().kind(), ErrorKind::closed);
    EXPECT_EQ(block_on(with_timeout(0s, one())), 1);  // what is ready needs no time

    // A background task that is waited for in vain goes on.
    const auto begin = now();
    const auto slow = spawn(value_after(1min, 9));
    EXPECT_FALSE(block_on(with_timeout(10s, slow.result())));
    EXPECT_EQ(block_on(slow.result()), 9);
    EXPECT_EQ(now() - begin, 1min);
}

Task<Clock::duration> wait_behind_a_timeout(Clock::duration first_wait) {
    auto limited = with_timeout(50ms, value_after(first_wait, 1));
    [[maybe_unused]] const auto result = co_await limited;
    const auto begin = now();
    co_await sleep_for(300ms);
    co_return now() - begin;
}

TEST(WithTimeout, ATimerThatWasNotNeededEndsNoLaterWait) {
    TestRuntime runtime;
    EXPECT_EQ(block_on(wait_behind_a_timeout(1ms)), 300ms);
    EXPECT_EQ(block_on(wait_behind_a_timeout(50ms)), 300ms);  // it has fired already
}

}  // namespace
}  // namespace qv::net
