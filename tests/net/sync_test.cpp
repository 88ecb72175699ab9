#include "net/sync.h"

#include <gtest/gtest.h>

#include <thread>

#include "net/cancel.h"
#include "net/queue.h"
#include "net/runtime.h"
#include "net/test_runtime.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

using Order = std::shared_ptr<std::vector<int>>;

Task<> hold_lock(std::shared_ptr<Mutex> mutex, Order order, int number) {
    const auto held = co_await mutex->lock();
    order->push_back(number);
    co_await sleep_for(1s);
}

TEST(Mutex, IsGrantedInTheOrderOfAskingPastThoseWhoGaveUp) {
    TestRuntime runtime;
    const auto mutex = std::make_shared<Mutex>();
    const auto order = std::make_shared<std::vector<int>>();
    std::vector<JoinHandle<>> tasks;
    for (int i = 0; i < 6; ++i) tasks.push_back(spawn(hold_lock(mutex, order, i)));
    block_on(sleep_for(500ms));
    tasks[2].abort();  // waits
    block_on(sleep_for(1s));
    tasks[1].abort();  // holds the lock
    block_on(sleep_for(5s));
    EXPECT_EQ(*order, (std::vector{0, 1, 3, 4, 5}));
    EXPECT_TRUE(mutex->try_lock());
}

// A permit that was handed to a task which is aborted before it notices goes to the next one.
TEST(Semaphore, APermitNeverGetsLostOnItsWay) {
    TestRuntime runtime;
    Semaphore permits(1);
    auto first = permits.try_acquire();
    auto waiting = spawn(detail::as_task(permits.acquire()));
    auto next = spawn(detail::as_task(permits.acquire()));
    block_on(yield_now());
    first.reset();  // wakes `waiting`
    waiting.abort();
    const auto permit = block_on(with_timeout(1s, next.result()));
    EXPECT_TRUE(permit);
    EXPECT_FALSE(permits.try_acquire()) << "two permits out of one";
}

Task<int> wait_for_notice(std::shared_ptr<Notify> notify, int number) {
    co_await notify->wait();
    co_return number;
}

TEST(Notify, WakesAllWhoAskedAndKeepsOneForOne) {
    TestRuntime runtime;
    const auto notify = std::make_shared<Notify>();
    auto early = notify->wait();
    notify->notify_all();
    auto late = notify->wait();
    EXPECT_TRUE(block_on(with_timeout(1s, std::move(early))));
    EXPECT_FALSE(block_on(with_timeout(1s, std::move(late)))) << "notify_all was kept";

    notify->notify_one();
    notify->notify_one();
    EXPECT_TRUE(block_on(with_timeout(1s, notify->wait())));
    EXPECT_FALSE(block_on(with_timeout(1s, notify->wait())));

    auto gone = spawn(wait_for_notice(notify, 1));
    auto next = spawn(wait_for_notice(notify, 2));
    block_on(yield_now());
    notify->notify_one();
    gone.abort();
    EXPECT_TRUE(block_on(with_timeout(1s, next.result()))) << "the notice went with the aborted task";
}

TEST(Queue, EachEndNoticesWhenTheOtherGoes) {
    TestRuntime runtime;
    std::optional<Queue<int>> queue(std::in_place);
    auto second = queue->sender;
    EXPECT_TRUE(second == queue->sender);
    EXPECT_TRUE(second.push(1));
    auto receiver = std::move(queue->receiver);
    queue.reset();
    EXPECT_EQ(block_on(receiver.receive()), 1);
    EXPECT_FALSE(block_on(with_timeout(1s, receiver.receive())));
    { const auto gone = std::move(second); }
    EXPECT_EQ(block_on(receiver.receive()), std::nullopt);

    Queue<int> other;
    auto watching = spawn(detail::as_task(other.sender.closed()));
    block_on(yield_now());
    EXPECT_FALSE(watching.is_finished());
    { const auto gone = std::move(other.receiver); }
    EXPECT_TRUE(block_on(watching.result()));
    EXPECT_FALSE(other.sender.push(1));
    EXPECT_FALSE(block_on(other.sender.send(1)));
}

Task<int> count_sent(Sender<int> sender, std::shared_ptr<int> sent) {
    for (int i = 0; co_await sender.send(i); ++i) ++*sent;
    co_return *sent;
}

TEST(Queue, ABoundedOneMakesSendersWaitAndLosesNoSlot) {
    TestRuntime runtime;
    Queue<int> queue(3);
    const auto sent = std::make_shared<int>(0);
    auto sending = spawn(count_sent(queue.sender, sent));
    block_on(sleep_for(1s));
    EXPECT_EQ(*sent, 3);
    EXPECT_FALSE(queue.sender.push(9));

    // The slot that becomes free is reserved for the waiting sender. Aborted, it leaves the slot behind and
    // has sent nothing.
    EXPECT_EQ(queue.receiver.try_receive(), 0);
    sending.abort();
    EXPECT_FALSE(block_on(sending.result()));
    EXPECT_TRUE(queue.sender.push(10));
    EXPECT_FALSE(queue.sender.push(11));
    for (const int item : {1, 2, 10}) EXPECT_EQ(queue.receiver.try_receive(), item);

    auto another = spawn(count_sent(queue.sender, sent));
    block_on(yield_now());
    { const auto gone = std::move(queue.receiver); }
    EXPECT_TRUE(block_on(another.result()));
}

TEST(Broadcast, ReachesAllWhoListenAndWaitsForNobody) {
    TestRuntime runtime;
    std::optional<Broadcast<int>> updates(std::in_place, 3);
    updates->send(0);
    auto quick = updates->listen(), slow = updates->listen();
    auto waiting = spawn(detail::as_task(quick.receive()));
    block_on(yield_now());
    for (int i = 1; i <= 5; ++i) updates->send(i);
    EXPECT_EQ(block_on(waiting.result()).value(), 3) << "1 and 2 had gone when the task went on";
    updates.reset();
    for (const int item : {3, 4, 5}) EXPECT_EQ(block_on(slow.receive()), item);
    EXPECT_EQ(block_on(slow.receive()), std::nullopt);
}

TEST(OneShot, DistinguishesAnAnswerFromADroppedQuestion) {
    TestRuntime runtime;
    OneShot<std::string> answered, dropped, unheard;
    EXPECT_TRUE(answered.sender.send("yes"));
    EXPECT_EQ(block_on(answered.receiver.receive()), "yes");
    auto waiting = spawn(detail::as_task(dropped.receiver.receive()));
    block_on(yield_now());
    { const auto gone = std::move(dropped.sender); }
    EXPECT_EQ(block_on(waiting.result()).value(), std::nullopt);
    { const auto gone = std::move(unheard.receiver); }
    EXPECT_FALSE(unheard.sender.send("anybody?"));
}

Task<int> number_after(Clock::duration span, int number) {
    co_await sleep_for(span);
    co_return number;
}

TEST(CancelToken, EndsWhatIsBelowItAndNothingElse) {
    TestRuntime runtime;
    const CancelToken session;
    const CancelToken torrent = session.child();
    const CancelToken peer = torrent.child();
    const CancelToken other = session.child();
    std::vector<JoinHandle<Result<int>>> tasks;
    for (const auto& token : {session, torrent, peer, other})
        tasks.push_back(spawn(run_under(token, number_after(1h, 1))));
    block_on(sleep_for(1s));
    torrent.cancel();
    block_on(sleep_for(1s));
    const auto finished = [&] {
        std::string marks;
        for (const auto& task : tasks) marks += task.is_finished() ? 'x' : '-';
        return marks;
    };
    EXPECT_EQ(finished(), "-xx-");
    EXPECT_EQ(block_on(tasks[1].result()).value().error().kind(), ErrorKind::cancelled);
    EXPECT_TRUE(torrent.child().is_cancelled());
    EXPECT_FALSE(session.is_cancelled());
    EXPECT_FALSE(block_on(run_under(peer, number_after(0s, 1))));
    EXPECT_EQ(block_on(run_under(other, number_after(1s, 5))), 5);
    session.cancel();
    block_on(sleep_for(1s));
    EXPECT_EQ(finished(), "xxxx");
}

// --- Many threads ---------------------------------------------------------------------------------

Task<long> add_up(Receiver<int> items) {
    long sum = 0;
    while (auto item = co_await items.receive()) sum += *item;
    co_return sum;
}

TEST(Stress, ManyThreadsSendToOneQueue) {
    constexpr int threads = 8, items = 5'000;
    for (const std::size_t capacity : {std::size_t{4}, std::numeric_limits<std::size_t>::max()}) {
        Queue<int> queue(capacity);
        const auto sum = spawn(add_up(std::move(queue.receiver)));
        {
            std::vector<std::jthread> senders;
            for (int t = 0; t < threads; ++t) {
                senders.emplace_back([sender = queue.sender] {
                    for (int i = 0; i < items; ++i)
                        while (!sender.push(i)) std::this_thread::yield();
                });
            }
        }
        { const auto gone = std::move(queue.sender); }
        EXPECT_EQ(block_on(sum.result()).value(), threads * (items * (items - 1L) / 2));
    }
}

// Every kind of waiting at once, in a race, so that wake-ups meet tasks that are just being destroyed.
struct Shared {
    Semaphore permits{3};
    Mutex mutex;
    Notify notify;
    Queue<int> queue{2};
    CancelToken token;
    int guarded = 0;  // by `mutex`
    std::atomic<int> received = 0;
    std::atomic<int> sent = 0;
};

Task<> take_part(std::shared_ptr<Shared> shared, int number) {
    for (int round = 0; round < 4; ++round) {
        const auto permit = co_await shared->permits.acquire();
        {
            const auto held = co_await shared->mutex.lock();
            const int before = shared->guarded;
            co_await yield_now();
            shared->guarded = before + 1;
        }
        auto sending = with_timeout(std::chrono::microseconds(number % 50), shared->queue.sender.send(1));
        const auto sent = co_await std::move(sending);
        if (sent.value_or(false)) ++shared->sent;
        co_await race(shared->notify.wait(), shared->token.cancelled(), sleep_for(10us));
    }
}
Task<> receive_all(std::shared_ptr<Shared> shared, Receiver<int> items) {
    while (auto item = co_await items.receive()) {
        ++shared->received;
        shared->notify.notify_one();
    }
}

TEST(Stress, AbortsMeetCompletions) {
    constexpr int tasks = 3'000;
    const auto shared = std::make_shared<Shared>();
    const auto receiving = spawn(receive_all(shared, std::move(shared->queue.receiver)));
    std::vector<JoinHandle<>> handles;
    int aborted = 0;
    {
        const std::jthread noise([&](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                shared->notify.notify_all();
                std::this_thread::yield();
            }
        });
        for (int i = 0; i < tasks; ++i) {
            handles.push_back(spawn(take_part(shared, i)));
            if (i % 3 == 0) handles[static_cast<std::size_t>(i / 2)].abort();
        }
        for (const auto& handle : handles) aborted += !block_on(handle.result());
    }
    EXPECT_GT(aborted, 0);
    EXPECT_LT(aborted, tasks / 2);

    // Nothing was lost on the way: all permits, the lock and every slot in the queue are back.
    std::vector<Semaphore::Permit> permits;
    while (auto permit = shared->permits.try_acquire()) permits.push_back(*std::move(permit));
    EXPECT_EQ(permits.size(), 3u);
    EXPECT_TRUE(shared->mutex.try_lock());
    shared->sent += block_on(shared->queue.sender.send(1));
    { const auto gone = std::move(shared->queue.sender); }
    EXPECT_TRUE(block_on(receiving.result()));
    EXPECT_GE(shared->received, shared->sent);
}

}  // namespace
}  // namespace qv::net
