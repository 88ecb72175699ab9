#include "platform/credentials.h"

#include <gtest/gtest.h>

#include "platform/processes.h"
#include "tests/support/keyring_session.h"
#include "tests/support/second_process.h"

namespace qv::platform {
namespace {

TEST(Credentials, AreKeptReplacedAndDeletedByName) {
    if (test::rerun_with_keyring()) return;
    const std::string one = "app.quorvane2.test/session";
    const std::string two = "app.quorvane2.test/password";
    EXPECT_EQ(read_credential(one).error().kind(), ErrorKind::not_found);
    ASSERT_TRUE(write_credential(one, "first"));
    ASSERT_TRUE(write_credential(two, std::string(2048, 'x')));
    ASSERT_TRUE(write_credential(one, "zweiter Schlüssel"));
    EXPECT_EQ(read_credential(one), "zweiter Schlüssel");
    EXPECT_EQ(read_credential(two), std::string(2048, 'x'));
    EXPECT_TRUE(delete_credential(one));
    EXPECT_EQ(delete_credential(one).error().kind(), ErrorKind::not_found);
    EXPECT_EQ(read_credential(one).error().kind(), ErrorKind::not_found);
    EXPECT_TRUE(read_credential(two));
    ASSERT_EQ(run_program({.program = "/usr/bin/gdbus",
                           .arguments = {"call", "--session", "--dest", "org.freedesktop.secrets",
                                         "--object-path", "/org/freedesktop/secrets", "--method",
                                         "org.freedesktop.Secret.Service.Lock",
                                         "['/org/freedesktop/secrets/collection/login']"}})
                  .value()
                  .exit_code,
              0);
    EXPECT_EQ(delete_credential(two).error().kind(), ErrorKind::access_denied);
    EXPECT_EQ(write_credential(one, "\xff").error().kind(), ErrorKind::invalid_input);
}

TEST(Credentials, AreKeptNowhereWithoutASecretService) {
    if (test::played_part().empty()) {
        test::SecondProcess alone("alone", {{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"}});
        EXPECT_EQ(alone.heard(), "refused");
        return;
    }
    const auto written = write_credential("app.quorvane2.test/session", "secret");
    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().kind(), ErrorKind::unsupported) << written.error().message();
    EXPECT_EQ(read_credential("app.quorvane2.test/session").error().kind(), ErrorKind::unsupported);
    EXPECT_EQ(delete_credential("app.quorvane2.test/session").error().kind(), ErrorKind::unsupported);
    test::say(HasFailure() ? "accepted" : "refused");
}

}  // namespace
}  // namespace qv::platform
