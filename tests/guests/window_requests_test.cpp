#include "src/guests/window_requests.h"

#include <gmock/gmock.h>

#include <future>

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;

const std::string too_late = "the first player did not open the window";

std::string outcome(std::future<Result<>>& request) {
    const auto done = request.get();
    return done ? "" : done.error().message();
}

TEST(WindowRequests, AreTakenOnceAndAnsweredInAnyOrder) {
    WindowRequests requests({});
    const auto ask = [&](const std::string& path) {
        std::promise<void> queued;
        auto asked = std::async(std::launch::async, [&requests, &queued, path] {
            return requests.open({path}, [&] { queued.set_value(); });
        });
        queued.get_future().wait();
        return asked;
    };
    auto first = ask("/a");
    auto second = ask("/b");
    requests.answer(1, "answered before it was taken: nobody hears this");

    const auto taken = requests.take();
    ASSERT_EQ(taken.size(), 2U);
    EXPECT_EQ(write_json(to_json(taken)), R"([{"id":1,"paths":["/a"]},{"id":2,"paths":["/b"]}])");
    EXPECT_THAT(requests.take(), IsEmpty());

    requests.answer(2, "no room");
    requests.answer(2, "");
    EXPECT_EQ(outcome(second), "no room");
    requests.answer(1, "");
    EXPECT_EQ(outcome(first), "");
}

TEST(WindowRequests, AreWithdrawnWhenTheInterfaceDoesNotTakeOrAnswerThem) {
    WindowRequests untaken({.until_taken = 1ms});
    EXPECT_EQ(untaken.open({}, [] {}).error().message(), too_late);
    EXPECT_THAT(untaken.take(), IsEmpty());

    WindowRequests unanswered({.until_taken = 1ms, .until_answered = 1ms});
    EXPECT_EQ(unanswered.open({}, [&] { unanswered.take(); }).error().message(), too_late);

    // Once taken, it has the longer time.
    WindowRequests slow({.until_taken = 1ms, .until_answered = 1min});
    std::future<void> answer;
    EXPECT_TRUE(slow.open({}, [&] {
        EXPECT_EQ(slow.take().size(), 1U);
        answer = std::async(std::launch::async, [&] {
            std::this_thread::sleep_for(50ms);
            slow.answer(1, "");
        });
    }));
}

}  // namespace
}  // namespace qv::guests
