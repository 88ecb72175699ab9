#include "net/runtime.h"

#include <gtest/gtest.h>

#include "net/cancel.h"
#include "net/sync.h"
#include "net/tcp.h"
#include "net/test_runtime.h"

namespace qv::net {
namespace {
using namespace std::chrono_literals;

Task<int> add(int a, int b) { co_return a + b; }
Task<int> later(int value, Clock::duration span) {
    co_await sleep_for(span);
    co_return value;
}
Task<Result<std::string>> echo_once() {
    QV_CO_TRY(auto listener, TcpListener::bind(Endpoint{IpAddress::loopback_v4(), 0}));
    auto connecting = spawn(TcpStream::connect(listener.local()));
    QV_CO_TRY(auto server, co_await listener.accept());
    auto connected = co_await connecting;
    QV_CO_TRY(auto connection, std::move(connected));
    QV_CO_TRY(auto client, std::move(connection));
    QV_CO_TRY(co_await client.write("hello ", "world"));
    QV_CO_TRY(co_await client.finish());
    std::string text(20, ' ');
    std::size_t size = 0;
    for (;;) {
        std::span<std::uint8_t> rest(reinterpret_cast<std::uint8_t*>(text.data()) + size, text.size() - size);
        QV_CO_TRY(auto count, co_await with_timeout(1s, server.read(rest)));
        if (count == 0) break;
        size += count;
    }
    text.resize(size);
    co_return text;
}
Task<int> count_items(Receiver<int> items) {
    int sum = 0;
    while (auto item = co_await items.receive()) sum += *item;
    co_return sum;
}
Task<int> queue_test() {
    Queue<int> queue(4);
    auto counting = spawn(count_items(std::move(queue.receiver)));
    for (int i = 0; i < 100; ++i)
        if (!co_await queue.sender.send(i)) co_return -1;
    { auto gone = std::move(queue.sender); }
    auto sum = co_await counting;
    co_return sum.value();
}

TEST(Runtime, First) {
    EXPECT_EQ(block_on(add(1, 2)), 3);
    EXPECT_EQ(block_on(later(5, 1ms)), 5);
    EXPECT_EQ(block_on(echo_once()).value(), "hello world");
    EXPECT_EQ(block_on(queue_test()), 4950);
    TestRuntime runtime;
    const auto begin = now();
    EXPECT_EQ(block_on(later(5, 1h)), 5);
    EXPECT_EQ(now() - begin, 1h);
    EXPECT_EQ(block_on(echo_once()).value(), "hello world");
    EXPECT_EQ(block_on(queue_test()), 4950);
}
}  // namespace
}  // namespace qv::net
