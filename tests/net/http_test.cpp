#include "net/http.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "net/http_head.h"

using namespace qv;
using namespace qv::net;

namespace {

TEST(HttpHeaders, FindsNamesInAnyCaseAndKeepsRepeats) {
    HttpHeaders headers{{"Range", "bytes=0-"}, {"X-Name", "caf\xe9"}, {"connection", "Close, x"}};
    headers.add("CONNECTION", "upgrade");
    EXPECT_EQ(headers.find("range"), "bytes=0-");
    EXPECT_EQ(headers.find("x-name"), "caf\xe9");
    EXPECT_EQ(headers.text("x-name"), std::nullopt);
    EXPECT_TRUE(headers.lists("Connection", "close"));
    EXPECT_TRUE(headers.lists("Connection", "Upgrade"));
    EXPECT_FALSE(headers.lists("Connection", "clos"));
    headers.remove("connection");
    EXPECT_EQ(headers.size(), 2u);
}

TEST(ChooseRange, AnswersWhatPlayersAsk) {
    struct Case {
        std::optional<std::string_view> range;
        std::uint64_t size;
        int status;
        std::uint64_t first, length;
        std::optional<std::string> content_range;
    };
    auto whole = [](std::optional<std::string_view> range) {
        return Case{range, 1000, 200, 0, 1000, std::nullopt};
    };
    auto part = [](std::string_view range, std::uint64_t first, std::uint64_t last) {
        return Case{range, 1000, 206, first, last - first + 1, fmt::format("bytes {}-{}/1000", first, last)};
    };
    auto none = [](std::string_view range) { return Case{range, 1000, 416, 0, 0, "bytes */1000"}; };
    const Case cases[] = {
        whole(std::nullopt),
        part("bytes=0-", 0, 999),
        part("bytes=0-0", 0, 0),
        part("bytes=100-199", 100, 199),
        part("bytes=900-5000", 900, 999),
        part("bytes=-100", 900, 999),
        part("bytes=-5000", 0, 999),
        part(" bytes= 10 - 20 ", 10, 20),
        part("bytes=+5-+9", 5, 9),
        none("bytes=1000-"),
        none("bytes=1000-x"),
        none("bytes=500-100"),
        none("bytes=-0"),
        whole("bytes=0-10,20-30"),
        whole("bytes=abc-"),
        whole("bytes=5-x"),
        whole("bytes=-"),
        whole("bytes=--5"),
        whole("items=0-10"),
        whole("BYTES=0-10"),
        whole("bytes=99999999999999999999-"),
        {"bytes=0-", 0, 416, 0, 0, "bytes */0"},
        {std::nullopt, 0, 200, 0, 0, std::nullopt},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.range.value_or("none"));
        auto choice = choose_range(c.range, c.size);
        EXPECT_EQ(choice.status, c.status);
        EXPECT_EQ(choice.first, c.first);
        EXPECT_EQ(choice.length, c.length);
        EXPECT_EQ(choice.content_range, c.content_range);
    }
}

TEST(RequestHead, IsFoundAndReadHoweverItArrives) {
    const std::string text =
        "\r\nPOST http://h/a?b HTTP/1.1\r\nHost: h\r\nContent-Length:  12 \r\nX:\r\n\r\nrest";
    HeadEndFinder finder;
    std::optional<std::size_t> end;
    for (std::size_t size = 0; size < text.size() && !end; ++size) end = finder.find({text.data(), size});
    ASSERT_EQ(end, text.size() - 4);
    auto head = parse_request_head({text.data(), *end});
    ASSERT_TRUE(head) << head.error().message();
    EXPECT_EQ(head->method, "POST");
    EXPECT_EQ(head->target, "http://h/a?b");
    EXPECT_EQ(head->body_length, 12u);
    EXPECT_EQ(head->headers.find("x"), "");
}

// A proxy in front of this server, or behind it, might take each of these for something else.
TEST(RequestHead, RefusesWhatCanBeReadTwoWays) {
    const std::string_view heads[] = {
        "GET / HTTP/1.1\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length: 1, 1\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length: +1\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length: -1\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length:\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n",
        "GET / HTTP/1.1\r\nTransfer-Encoding: gzip, chunked\r\n\r\n",
        "GET / HTTP/1.1\r\nTransfer-Encoding: xchunked\r\n\r\n",
        "GET / HTTP/1.1\r\nTransfer-Encoding: chunked\r\nTransfer-Encoding: identity\r\n\r\n",
        "GET / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n",
        "GET / HTTP/1.1\r\nContent-Length : 1\r\n\r\n",
        "GET / HTTP/1.1\r\nA: b\r\n Content-Length: 1\r\n\r\n",
        "GET / HTTP/1.1\r\nA: b\rContent-Length: 1\r\n\r\n",
        std::string_view("GET / HTTP/1.1\r\nA: \0b\r\n\r\n", 25),
        "GET / HTTP/1.1\r\nno colon\r\n\r\n",
        "GET /a b HTTP/1.1\r\n\r\n",
        "GET  HTTP/1.1\r\n\r\n",
        "GET /\r\n\r\n",
        "G(T / HTTP/1.1\r\n\r\n",
        "GET / HTTP/2.0\r\n\r\n",
        "\r\n\r\n",
    };
    for (std::string_view head : heads) EXPECT_FALSE(parse_request_head(head)) << head;
}

Result<std::string> dechunk(std::string_view text, std::size_t step) {
    ChunkedDecoder decoder;
    std::string body;
    std::string waiting;
    while (!decoder.done()) {
        QV_TRY(auto piece, decoder.next(waiting));
        body += piece.data;
        waiting.erase(0, piece.used);
        if (piece.used > 0) continue;
        if (text.empty()) return fail("it goes on", ErrorKind::unexpected_end);
        waiting += text.substr(0, step);
        text.remove_prefix(std::min(step, text.size()));
    }
    return body + "|" + waiting;
}

TEST(ChunkedDecoder, TakesTheFramingOut) {
    const std::string_view text = "5\r\nhello\r\n00A ; x=y\r\n, chunks\r\n\r\n0\r\nTrailer: x\r\n\r\nGET";
    for (std::size_t step : {1, 2, 3, 7, 100}) {
        auto body = dechunk(text, step);
        ASSERT_TRUE(body) << body.error().message();
        EXPECT_TRUE(body->starts_with("hello, chunks\r\n|")) << *body;
    }
}

TEST(ChunkedDecoder, RefusesOddFraming) {
    const std::string long_size(20'000, '0');
    const std::string_view bodies[] = {"\r\n",          "x\r\n",
                                       "-1\r\n",        "0x5\r\nhello\r\n0\r\n\r\n",
                                       "5\nhello\r\n",  "5\r\nhello!\r\n",
                                       "5\r\nhello\n",  "5 5\r\nhello\r\n",
                                       "5\r;\r\nhello", "11111111111111111\r\n",
                                       long_size};
    for (std::string_view body : bodies) {
        auto result = dechunk(body, 100'000);
        ASSERT_FALSE(result) << body;
        EXPECT_EQ(result.error().kind(), ErrorKind::invalid_input) << body;
    }
}

}  // namespace
