#include "src/update/feedback/feedback.h"

#include <gmock/gmock.h>

#include "net/runtime.h"
#include "platform/processes.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const std::string intake = "/api/feedback";
const std::string hang_up;
const std::string nobody = "http://127.0.0.1:1";  // a privileged port, which no test is given

std::string receipt(const std::string& id) { return http_answer(201, R"({"id": ")" + id + "\"}"); }

// The receipt's id, or the failure.
std::string send(const update::Feedback& feedback, const std::string& report = "{}") {
    const auto sent = net::block_on(feedback.send_feedback(report));
    return sent ? "id " + sent->id : sent.error().text();
}

struct FeedbackUpload : testing::Test {
    StandInService site;
    StandInService mirror;
};

TEST_F(FeedbackUpload, ArrivesAsGzip) {
    site.answer(intake, receipt("1"));
    const std::string report = R"({"log": ")" + std::string(200'000, 'x') + "\"}";
    EXPECT_EQ(send(update::Feedback({.site_origin = site.url()}), report), "id 1");

    const std::string request = site.requests().at(0);
    EXPECT_THAT(request, testing::AllOf(testing::StartsWith("POST /api/feedback "),
                                        HasSubstr("content-type: application/json\r\n"),
                                        HasSubstr("content-encoding: gzip\r\n")));
    const TemporaryFolder folder;
    ASSERT_OK(platform::create_file(folder / "body.gz", request.substr(request.find("\r\n\r\n") + 4)));
    EXPECT_EQ(platform::run_program({.program = "/bin/gzip", .arguments = {"-dc", folder / "body.gz"}})
                  .value()
                  .output,
              report);
}

TEST_F(FeedbackUpload, GoesToTheMirrorOnlyWithoutAnAnswer) {
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {http_answer(201, "{}"), receipt("m"), "id "},
        {"HTTP/1.1 201 Created\r\nContent-Length: 9\r\n\r\n{", receipt("m"), "id "},
        {http_answer(200), receipt("m"), "refused"},
        {http_answer(413), receipt("m"), "too_large"},
        {http_answer(429), receipt("m"), "too_many"},
        {nobody, receipt("m"), "id m"},
        {nobody, http_answer(500), "refused"},
        {nobody, nobody, "unreachable"},
        {hang_up, receipt("m"), "id m"},
        {hang_up, nobody, "unconfirmed"},
    };
    for (const auto& [first, second, result] : cases) {
        site.answer(intake, first);
        mirror.answer(intake, second);
        const update::Feedback feedback({.site_origin = first == nobody ? nobody : site.url(),
                                         .mirror_origin = second == nobody ? nobody : mirror.url()});
        EXPECT_EQ(send(feedback), result) << first << second;
    }
    site.requests();
    EXPECT_EQ(send(update::Feedback({.site_origin = site.url()})), "unconfirmed");
    EXPECT_EQ(site.requests().size(), 1u);
}

TEST_F(FeedbackUpload, RefusalIsOneLineOfTheLog) {
    site.answer(intake, http_answer(502, "<html>\r\n\x1b[31m\u009b31m"));
    testing::internal::CaptureStderr();
    EXPECT_EQ(send(update::Feedback({.site_origin = site.url()})), "refused");
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::EndsWith("[feedback] refused: 502 <html>   [31m 31m\n"));
}

TEST_F(FeedbackUpload, AsksFirstWhoDeliveredLast) {
    const update::Feedback feedback({.site_origin = site.url(), .mirror_origin = mirror.url()});
    for (const bool mirror_works : {true, false}) {
        site.answer(intake, mirror_works ? hang_up : receipt("s"));
        mirror.answer(intake, mirror_works ? receipt("m") : hang_up);
        const std::string delivered = send(feedback);
        EXPECT_EQ(delivered, mirror_works ? "id m" : "id s");
        site.answer(intake, receipt("s"));
        mirror.answer(intake, receipt("m"));
        EXPECT_EQ(send(feedback), delivered);
    }
}

TEST_F(FeedbackUpload, AnExceptionIsAnInternalError) {
    struct ThrowsWhenCopied {
        explicit ThrowsWhenCopied(const bool* flag) : armed(flag) {}
        ThrowsWhenCopied(const ThrowsWhenCopied& other) : armed(other.armed) {
            if (*armed) throw std::bad_alloc();
        }
        Result<> operator()(ByteView) const { return {}; }
        const bool* armed;
    };
    bool armed = false;
    const update::Feedback feedback(
        {.site_origin = site.url(), .check_certificate = ThrowsWhenCopied(&armed)});
    armed = true;
    EXPECT_EQ(send(feedback), "internal error");
}

TEST(FeedbackTimeouts, TheSecondAttemptGetsWhatIsLeft) {
    EXPECT_EQ(update::second_attempt_timeouts(20s).total, 25s);
    EXPECT_EQ(update::second_attempt_timeouts(20s).connect, 10s);
    EXPECT_EQ(update::second_attempt_timeouts(50s).total, 5s);
    EXPECT_EQ(update::second_attempt_timeouts(41s).connect, 5s);
}

}  // namespace
}  // namespace qv::test
