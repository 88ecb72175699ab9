#include <fmt/core.h>
#include <gmock/gmock.h>

#include <cmath>

#include "base/digest.h"
#include "src/cast/castv2/sender_protocol.h"

namespace qv::cast {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(CastMessage, IsWrittenWithSixFieldsAndReadBack) {
    EXPECT_EQ(hex(encode_cast_message("d", "n", "{}")),
              "000000180800120873656e6465722d301a016422016e280032027b7d");
    const std::string payload(200, 'x');
    const Bytes frame = encode_cast_message("receiver-0", media_namespace, payload);
    EXPECT_EQ(decode_cast_message(std::span(frame).subspan(frame_prefix_size)),
              (CastMessage{std::string(media_namespace), "sender-0", "receiver-0", payload}));
}

TEST(CastMessage, IsReadTolerantlyButNeverBeyondItsEnd) {
    const std::pair<const char*, std::optional<std::string>> source_of_body[] = {
        {"", ""},
        {"120161120162", "b"},
        {"1201ff", "\uFFFD"},
        {"3a02ffff120161", "a"},
        {"1201610900", "a"},  // ends inside a fixed field
        {"0b", std::nullopt},
        {"0e", std::nullopt},
        {"120261", std::nullopt},
        {"1280", std::nullopt},
        {"12ffffffffffffffffff01", std::nullopt},
        {"08ffffffffffffffffff8100", std::nullopt},
    };
    for (const auto& [body, source] : source_of_body) {
        const auto message = decode_cast_message(parse_hex(body).value());
        EXPECT_EQ(message ? std::optional(message->source_id) : std::nullopt, source) << body;
    }
}

TEST(CastLog, ShowsNoItemId) {
    EXPECT_EQ(mask_item_ids(R"("http://h:1/c/0123abcd/film.mp4" /c/ /c/x)"),
              R"("http://h:1/c/…/film.mp4" /c/ /c/x)");
    EXPECT_EQ(mask_item_ids("/c/0123abcd/0123abcd.mkv"), "/c/…/….mkv");
    EXPECT_EQ(mask_item_ids(
                  R"({"a":"HTTPS:\/\/h\/c\/Night\"s.mkv","b":1} at ftp://h/x and http://h?u=http://a/c/)"),
              R"({"a":"…","b":1} at … and …)");
    EXPECT_EQ(mask_item_ids(R"(\/c\/0123abcd\/0123abcd)"), R"(\/c\/…\/…)");
}

struct CastSender : testing::Test {
    std::vector<std::string> sent() {
        std::vector<std::string> lines;
        for (auto& message : protocol.take_outgoing())
            lines.push_back(message.destination + " " + write_json(message.payload));
        return lines;
    }
    void hear(std::string_view name_space, std::string payload, std::string source = "receiver-0") {
        protocol.on_message({std::string(name_space), std::move(source), "sender-0", std::move(payload)},
                            now);
    }
    void hear_media(int request_id, int session_id, std::string_view rest) {
        hear(media_namespace,
             fmt::format(R"({{"type":"MEDIA_STATUS","requestId":{},"status":[{{"mediaSessionId":{},{}}}]}})",
                         request_id, session_id, rest));
    }
    void launch() {
        sent();
        hear(receiver_namespace, R"({"type":"RECEIVER_STATUS","status":{"applications":[{"appId":"E8C28D3C"},
                                     {"appId":"CC1AD845","sessionId":"s","transportId":"t"}]}})");
    }
    // The LOAD is request 2, the media session 7.
    void play() {
        launch();
        protocol.on_command(Load{.url = "u"}, now);
        hear_media(2, 7, R"("playerState":"PLAYING","currentTime":10,"playbackRate":2)");
        sent();
    }
    std::string state() const { return status->get().state + "/" + status->get().error.value_or(""); }

    net::Clock::time_point now;
    SharedStatus status = std::make_shared<platform::Locked<CastStatus>>();
    SenderProtocol protocol{status, now};
};

TEST_F(CastSender, LaunchesAndSendsTheLastLoadThatWaited) {
    EXPECT_THAT(sent(), ElementsAre(R"(receiver-0 {"type":"CONNECT"})",
                                    R"(receiver-0 {"type":"LAUNCH","requestId":1,"appId":"CC1AD845"})"));
    protocol.on_command(Load{.url = "first"}, now);
    protocol.on_command(Load{"u", "Film", "FMP4", "a/b", NAN}, now);
    protocol.on_command(Pause(), now);
    EXPECT_THAT(sent(), IsEmpty());
    launch();
    EXPECT_THAT(
        sent(),
        ElementsAre(R"(t {"type":"CONNECT"})",
                    R"(t {"type":"LOAD","requestId":2,"sessionId":"s","media":{"contentId":"u",)"
                    R"("streamType":"BUFFERED","contentType":"a/b","hlsVideoSegmentFormat":"mpeg2_ts",)"
                    R"("metadata":{"metadataType":0,"title":"Film"}},"autoplay":false,"currentTime":null})"));
    EXPECT_EQ(state(), "loading/");
}

TEST_F(CastSender, ControlsTheMediaAndSaysGoodbye) {
    play();
    EXPECT_EQ(status->get().position_now(now + 2500ms), 15);
    for (const CastCommand& command : {CastCommand(Seek{3}), {SetVolume{1.7}}, {Stop()}})
        protocol.on_command(command, now);
    EXPECT_THAT(sent(),
                ElementsAre(R"(t {"type":"SEEK","requestId":3,"mediaSessionId":7,"currentTime":3.0})",
                            R"(receiver-0 {"type":"SET_VOLUME","requestId":4,"volume":{"level":1.0}})",
                            R"(t {"type":"STOP","requestId":5,"mediaSessionId":7})",
                            R"(receiver-0 {"type":"STOP","requestId":6,"sessionId":"s"})",
                            R"(t {"type":"CLOSE"})", R"(receiver-0 {"type":"CLOSE"})"));
    EXPECT_TRUE(protocol.has_ended());
}

TEST_F(CastSender, DoesWhatWasAskedWhileAFilmOpenedOnceItIsOpen) {
    protocol.on_command(Load{.url = "u"}, now);
    protocol.on_command(Seek{20}, now);
    launch();
    EXPECT_THAT(sent().back(), testing::EndsWith(R"("autoplay":true,"currentTime":20.0})"));
    hear_media(2, 7, R"("playerState":"PLAYING")");

    const auto ask_for_next_film = [&] {
        protocol.on_command(Load{.url = "next"}, now);
        sent();
        for (const CastCommand& command : {CastCommand(Seek{30}), {Play()}, {Seek{40}}, {Pause()}})
            protocol.on_command(command, now);
    };
    ask_for_next_film();
    hear(media_namespace, R"({"type":"LOAD_FAILED","requestId":3})");
    hear_media(0, 7, R"("playerState":"PLAYING")");
    ask_for_next_film();
    hear_media(0, 7, R"("playerState":"PLAYING")");
    hear_media(4, 8, R"("playerState":"IDLE")");
    EXPECT_THAT(sent(), IsEmpty());
    hear_media(0, 8, R"("playerState":"BUFFERING","currentTime":0)");
    EXPECT_THAT(sent(),
                ElementsAre(R"(t {"type":"PAUSE","requestId":5,"mediaSessionId":8})",
                            R"(t {"type":"SEEK","requestId":6,"mediaSessionId":8,"currentTime":40.0})"));
    EXPECT_EQ(status->get().position_now(now), 40);
}

TEST_F(CastSender, TakesNoNewsOfTheOldFilmForTheAnswerToALoad) {
    play();
    protocol.on_command(Load{.url = "next", .position = 5}, now);
    EXPECT_EQ(status->get().position_now(now), 5);
    hear_media(0, 7, R"("playerState":"PLAYING")");
    hear_media(2, 7, R"("playerState":"PAUSED")");
    hear_media(0, 8, R"("playerState":"IDLE")");
    hear(media_namespace, R"({"type":"LOAD_CANCELLED","requestId":2})");
    EXPECT_EQ(state(), "loading/");
    hear(media_namespace, R"({"type":"LOAD_FAILED","requestId":3})");
    EXPECT_EQ(state(), "error/load_failed");
    hear_media(0, 8, R"("playerState":"IDLE","idleReason":"FINISHED")");
    EXPECT_EQ(state(), "ended/load_failed");
}

TEST_F(CastSender, TakesNoNewsOfAnotherSendersFilmForTheAnswerToALoad) {
    launch();
    protocol.on_command(Load{.url = "u"}, now);
    hear_media(0, 6, R"("playerState":"PLAYING","currentTime":20,"media":{"contentId":"theirs"})");
    EXPECT_EQ(state(), "loading/");
    hear_media(2, 7, R"("playerState":"PLAYING","currentTime":0,"media":{"contentId":"u"})");
    EXPECT_EQ(state(), "playing/");
    EXPECT_FALSE(protocol.has_ended());
}

TEST_F(CastSender, KnowsAFilmByItsAnswerThoughItIsStillIdleAndThenNamedAnew) {
    play();
    for (const int request_id : {3, 4}) {  // the second film has the first one's number, too
        protocol.on_command(Load{.url = "next"}, now);
        hear_media(request_id, 8, R"("playerState":"IDLE")");
        EXPECT_EQ(state(), "loading/");
        hear_media(0, 8, R"("playerState":"PLAYING","media":{"contentId":"proxy"})");
        EXPECT_EQ(state(), "playing/");
    }
}

TEST_F(CastSender, StaysAfterTheFailureOfAFilmThatTheReceiverNamesAnew) {
    launch();
    protocol.on_command(Load{.url = "u"}, now);
    hear(media_namespace, R"({"type":"LOAD_FAILED","requestId":2})");
    hear_media(0, 7, R"("playerState":"IDLE","idleReason":"ERROR","media":{"contentId":"proxy"})");
    EXPECT_EQ(state(), "error/load_failed");
    EXPECT_FALSE(protocol.has_ended());
}

TEST_F(CastSender, LeavesTheReceiverToWhoeverLoadsAFilmInTheSameMoment) {
    launch();
    protocol.on_command(Load{.url = "u"}, now);
    hear(media_namespace, R"({"type":"LOAD_CANCELLED","requestId":2})");
    EXPECT_FALSE(protocol.has_ended());
    hear_media(3, 8, R"("playerState":"PLAYING","currentTime":20,"media":{"contentId":"theirs"})");
    EXPECT_EQ(state(), "stopped/load_failed");
    EXPECT_TRUE(protocol.has_ended());
}

TEST_F(CastSender, LeavesTheReceiverToWhoeverLoadsAnotherFilm) {
    launch();
    protocol.on_command(Load{.url = "u"}, now);
    hear_media(2, 7, R"("playerState":"PLAYING","currentTime":10,"media":{"contentId":"U"})");
    hear_media(0, 8, R"("playerState":"PLAYING","currentTime":20,"media":{"contentId":"U"})");
    EXPECT_EQ(state(), "playing/");
    sent();
    hear_media(0, 6, R"("playerState":"IDLE","idleReason":"INTERRUPTED","media":{"contentId":"before"})");
    hear_media(0, 9, R"("playerState":"IDLE","currentTime":0)");
    hear_media(0, 9, R"("playerState":"BUFFERING","currentTime":0)");
    EXPECT_EQ(state(), "playing/");
    hear_media(0, 9, R"("playerState":"PLAYING","currentTime":5,"media":{"contentId":"theirs"})");
    EXPECT_EQ(state(), "stopped/");
    EXPECT_EQ(status->get().position_now(now), 20);
    EXPECT_TRUE(protocol.has_ended());
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(CastSender, KeepsThePlaceOfAFilmThatIsOverThoughTheReceiverTellsZero) {
    for (const char* reason : {"CANCELLED", "FINISHED", "ERROR"}) {
        status->set({});
        protocol = SenderProtocol(status, now);
        play();
        const std::string over =
            fmt::format(R"("playerState":"IDLE","idleReason":"{}","currentTime":)", reason);
        hear_media(0, 7, over + "12.5");
        hear_media(0, 7, over + "0");
        EXPECT_EQ(status->get().position_now(now + 1s), 12.5) << reason;
        protocol.on_command(Load{.url = "next"}, now);
        hear_media(3, 8, R"("playerState":"PLAYING","currentTime":0)");
        EXPECT_EQ(status->get().position_now(now), 0) << reason;
    }
}

TEST_F(CastSender, GivesUpOnAnUnansweredLoadAndOnSilence) {
    launch();
    protocol.on_command(Load(), now);
    sent();
    now += 60s;
    hear(heartbeat_namespace, R"({"type":"PING"})", "them");
    protocol.on_tick(now);
    EXPECT_THAT(sent(), ElementsAre(R"(them {"type":"PONG"})", R"(receiver-0 {"type":"PING"})",
                                    R"(receiver-0 {"type":"GET_STATUS","requestId":3})",
                                    R"(t {"type":"GET_STATUS","requestId":4})"));
    hear_media(2, 7, R"("playerState":"PLAYING")");
    protocol.on_tick(now + 15s);
    EXPECT_EQ(state(), "error/load_timeout");
    EXPECT_FALSE(protocol.has_ended());
    protocol.on_tick(now + 15500ms);
    EXPECT_EQ(state(), "error/closed");
    EXPECT_TRUE(protocol.has_ended());
}

TEST_F(CastSender, EndsWhenTheReceiverSaysSo) {
    const struct {
        std::string_view name_space;
        const char *source, *payload, *state;
    } cases[] = {
        {connection_namespace, "t", R"({"type":"CLOSE"})", "stopped/"},
        {connection_namespace, "receiver-0", R"({"type":"CLOSE"})", "connected/"},
        {receiver_namespace, "receiver-0", R"({"type":"RECEIVER_STATUS","status":{}})", "stopped/app_gone"},
        {receiver_namespace, "receiver-0", R"({"type":"LAUNCH_ERROR"})", "error/launch_failed"},
        {receiver_namespace, "receiver-0", "[no json", "connected/"},
    };
    for (const auto& row : cases) {
        status->set({});
        protocol = SenderProtocol(status, now);
        launch();
        hear(row.name_space, row.payload, row.source);
        EXPECT_EQ(state(), row.state) << row.payload;
        EXPECT_EQ(protocol.has_ended(), state() != "connected/") << row.payload;
    }
}

}  // namespace
}  // namespace qv::cast
