// Every task that is ready gets its turn, whatever the others do.
#include <gtest/gtest.h>
#include <sys/epoll.h>

#include <atomic>
#include <functional>
#include <thread>

#include "net/cancel.h"
#include "net/queue.h"
#include "net/runtime.h"
#include "net/sync.h"
#include "net/tcp.h"
#include "net/test_runtime.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"

namespace {
constinit std::atomic<bool> delay_polls = false;
}

// Replaces the C library's, to widen the gap in which a poll can take the wake-up of another worker.
extern "C" int epoll_wait(int epoll, epoll_event* events, int max_events, int timeout) {
    if (timeout == 0 && delay_polls) std::this_thread::sleep_for(std::chrono::microseconds(100));
    return epoll_pwait(epoll, events, max_events, timeout, nullptr);
}

namespace qv::net {
namespace {

using namespace std::chrono_literals;

Task<> nothing() { co_return; }

// In a process of its own, where no timer or socket ends a stall by chance.
TEST(Scheduling, NoWakeUpIsLost) {
    test::run_in_fresh_process([] {
        constexpr int threads = 3;
        static std::atomic<int> finished = 0;
        delay_polls = true;
        for (int i = 0; i < threads; ++i) {
            std::thread([] {
                for (const auto end = Clock::now() + 1s; Clock::now() < end;) block_on(nothing());
                ++finished;
            }).detach();
        }
        EXPECT_TRUE(test::eventually([] { return finished == threads; }));
    });
}

Task<int> count_timer_wins(int rounds) {
    Queue<int> queue;
    int wins = 0;
    for (int i = 0; i < rounds; ++i) {
        queue.sender.push(i);
        const auto first = co_await race(queue.receiver.receive(), sleep_until(now()));
        if (first.index() == 1) ++wins;
    }
    co_return wins;
}

TEST(Scheduling, ATimerThatIsDueWinsItsShareAgainstABusySource) {
    TestRuntime runtime;
    EXPECT_NEAR(block_on(count_timer_wins(1000)), 500, 150);
}

using Step = std::function<Task<>()>;
constexpr int max_steps = 10'000;

template <class Awaitable>
Task<> await_once(Awaitable operation) {
    [[maybe_unused]] const auto result = co_await race(std::move(operation));
}

Task<> repeat(Step step, std::shared_ptr<int> steps) {
    for (; *steps < max_steps; ++*steps) co_await step();
}

TEST(Scheduling, ALoopOverWhatIsAlwaysReadyYieldsAndCanBeAborted) {
    TestRuntime runtime;
    Mutex mutex;
    Notify notify;
    Queue<int> open(1);
    const Sender<int> closed = Queue<int>().sender;
    auto unanswered = OneShot<int>().receiver;
    auto listener = Broadcast<int>(1).listen();
    const CancelToken token;
    token.cancel();
    const auto finished = spawn(nothing());
    auto server = TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value();
    TcpStream deserted = block_on(TcpStream::connect(server.local())).value();
    EXPECT_TRUE(block_on(server.accept()));
    block_on(deserted.hung_up());

    const std::pair<std::string_view, Step> cases[] = {
        {"lock", [&] { return await_once(mutex.lock()); }},
        {"notify_one",
         [&] {
             notify.notify_one();
             return await_once(notify.wait());
         }},
        {"send",
         [&] {
             open.receiver.try_receive();
             return await_once(open.sender.send(1));
         }},
        {"send to nobody", [&] { return await_once(closed.send(1)); }},
        {"closed", [&] { return await_once(closed.closed()); }},
        {"one-shot", [&] { return await_once(unanswered.receive()); }},
        {"broadcast", [&] { return await_once(listener.receive()); }},
        {"cancelled", [&] { return await_once(token.cancelled()); }},
        {"run_under", [&] { return await_once(run_under(token, nothing())); }},
        {"ended", [&] { return await_once(finished.ended()); }},
        {"hung up", [&] { return deserted.hung_up(); }},
        {"sleep", [&] { return await_once(sleep_for(0s)); }},
    };
    for (const auto& [name, step] : cases) {
        const auto steps = std::make_shared<int>(0);
        const auto loop = spawn(repeat(step, steps));
        block_on(nothing());
        loop.abort();
        EXPECT_FALSE(block_on(loop.result())) << name;
        EXPECT_GT(*steps, 0) << name;
    }
    // What the aborted loops had been granted, but not used, is back.
    EXPECT_TRUE(mutex.try_lock());
    EXPECT_TRUE(block_on(with_timeout(1s, notify.wait())));
    EXPECT_TRUE(open.sender.push(1));
}

}  // namespace
}  // namespace qv::net
