#include "src/plugins/remote_film.h"

#include <gtest/gtest.h>

#include <chrono>
#include <vector>

#include "net/timer.h"

namespace qv::plugins {
namespace {

using namespace std::chrono_literals;

class RemoteFilm : public testing::Test {
protected:
    std::shared_ptr<RemoteFilmState> film(std::uint64_t budget, std::chrono::milliseconds time = 1min) {
        return std::make_shared<RemoteFilmState>(
            [this](PartRequest request) { return answer(this, request); }, net::now() + time, budget);
    }
    static net::Task<Result<FilmPart>> answer(RemoteFilm* test, PartRequest request) {
        test->asked.push_back(request);
        if (test->pause > 0ms) co_await net::sleep_for(test->pause);
        if (!test->failure.empty()) co_return fail(test->failure);
        co_return FilmPart{"https://real.example/film", Bytes(test->size)};
    }

    std::vector<PartRequest> asked;
    std::size_t size = 100;
    std::string failure;
    std::chrono::milliseconds pause = 0ms;
};

std::string text(const Result<FilmPart>& part) {
    return part ? std::to_string(part->bytes.size()) : part.error().message();
}

TEST_F(RemoteFilm, IsReadWithinItsBudget) {
    const auto state = film(60'000'000);
    const auto reader = open_remote_film_reader(state, "https://a.example/film");
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->first.address, "https://real.example/film");
    EXPECT_EQ(asked[0].address, "https://a.example/film");
    EXPECT_EQ(asked[0].length, 2'097'152);
    EXPECT_EQ(asked[0].most, 50'331'648);

    size = 59'998'900;
    EXPECT_EQ(text(read_remote_range_blocking(*state, "", 7)), "59998900");
    EXPECT_EQ(asked[1].offset, 7);
    size = 1001;
    EXPECT_EQ(text(read_remote_range_blocking(*state, "", 0)), "over its budget");
    EXPECT_EQ(asked[2].length, 1000);
    EXPECT_EQ(asked[2].most, 1000);
    size = 1;
    EXPECT_EQ(text(read_remote_range_blocking(*state, "", 0)), "over its budget");
    EXPECT_EQ(asked.size(), 3);
}

TEST_F(RemoteFilm, EndsInTime) {
    const auto late = film(1000, -1ms);
    EXPECT_EQ(text(read_remote_range_blocking(*late, "", 0)), "out of time");
    EXPECT_TRUE(asked.empty());
    pause = 1min;
    EXPECT_EQ(open_remote_film_reader(film(1000, 20ms), "").error().message(), "out of time");
}

TEST_F(RemoteFilm, KeepsItsFirstFailure) {
    const auto state = film(1000, 200ms);
    failure = "HTTP 403";
    EXPECT_EQ(text(read_remote_range_blocking(*state, "", 0)), "HTTP 403");
    failure = "";
    while (net::now() < state->deadline) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(text(read_remote_range_blocking(*state, "", 0)), "HTTP 403");
    EXPECT_EQ(asked.size(), 1);
}

}  // namespace
}  // namespace qv::plugins
