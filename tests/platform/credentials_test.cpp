#include "platform/credentials.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "tests/support/keyring_session.h"
#include "tests/support/second_process.h"

namespace qv::platform {
namespace {

namespace fs = std::filesystem;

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
    EXPECT_EQ(write_credential(one, "\xff").error().kind(), ErrorKind::invalid_input);
}

TEST(Credentials, AreOpenOnceTheUserHasUnlockedTheKeyring) {
    if (test::rerun_with_keyring()) return;
    const std::string one = "app.quorvane2.test/session";
    ASSERT_TRUE(write_credential(one, "secret"));
    EXPECT_FALSE(is_keyring_locked());
    test::lock_keyring();
    EXPECT_TRUE(is_keyring_locked());
    EXPECT_EQ(delete_credential("app.quorvane2.test/other").error().kind(), ErrorKind::not_found);
    {
        const auto user = test::user_at_keyring("Escape");
        EXPECT_EQ(read_credential(one).error().kind(), ErrorKind::access_denied);
        EXPECT_EQ(write_credential(one, "other").error().kind(), ErrorKind::access_denied);
        EXPECT_EQ(delete_credential(one).error().kind(), ErrorKind::access_denied);
    }
    const auto user = test::user_at_keyring("p a s s w o r d Return");
    EXPECT_TRUE(delete_credential(one));
    EXPECT_EQ(read_credential(one).error().kind(), ErrorKind::not_found);
}

TEST(Credentials, AreNotKeptWhereTheUserWantsNoKeyring) {
    if (test::rerun_with_keyring()) return;
    EXPECT_EQ(std::system("gdbus call --session --dest org.freedesktop.secrets --object-path "
                          "/org/freedesktop/secrets/collection/login --method "
                          "org.freedesktop.Secret.Collection.Delete"),
              0);
    const auto user = test::user_at_keyring("Escape");
    EXPECT_EQ(write_credential("app.quorvane2.test/session", "secret").error().message(),
              "the keyring is locked");
}

TEST(Credentials, OutliveTheKeyringsProgram) {
    if (test::rerun_with_keyring()) return;
    const std::string one = "app.quorvane2.test/session";
    const auto start_anew = [] {
        EXPECT_EQ(std::system("printf password | gnome-keyring-daemon --replace --unlock "
                              "--components=secrets >/dev/null 2>&1"),
                  0);
    };
    ASSERT_TRUE(write_credential(one, "first"));
    start_anew();
    EXPECT_EQ(read_credential(one), "first");
    start_anew();
    EXPECT_TRUE(write_credential(one, "second"));
    start_anew();
    EXPECT_TRUE(delete_credential(one));
}

TEST(Credentials, AreGivenUpSoonWhenTheKeyringIsSilent) {
    if (test::rerun_with_keyring()) return;
    const std::string one = "app.quorvane2.test/session";
    ASSERT_TRUE(write_credential(one, "secret"));
    const auto signal_keyring = [](const std::string& name) {
        const std::string keyring =
            "gdbus call --session --dest org.freedesktop.DBus --object-path / --method "
            "org.freedesktop.DBus.GetConnectionUnixProcessID org.freedesktop.secrets";
        const std::string signal = "kill -" + name + " $(" + keyring + " | sed 's/.*uint32 //; s/,.*//')";
        EXPECT_EQ(std::system(signal.c_str()), 0);
    };
    signal_keyring("STOP");
    const auto begin = Clock::now();
    EXPECT_EQ(read_credential(one).error().message(), "the keyring does not answer");
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(15));
    signal_keyring("CONT");
    EXPECT_EQ(read_credential(one), "secret");
}

TEST(Credentials, AreKeptNowhereWithoutASecretService) {
    if (test::played_part().empty()) {
        test::SecondProcess alone("alone", {{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"}});
        EXPECT_EQ(alone.heard(), "refused");

        const test::TemporaryFolder home;  // with a service that doesn't start
        fs::create_directories(home / "dbus-1/services");
        ASSERT_TRUE(replace_file(home / "dbus-1/services/secrets.service",
                                 "[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/false\n"));
        auto bus = start_program({.program = "/usr/bin/dbus-daemon",
                                  .arguments = {"--session", "--nofork", "--print-address"},
                                  .environment = {{"XDG_DATA_HOME", home.path().native()}},
                                  .output = Stream::pipe})
                       .value();
        test::SecondProcess broken("broken", {{"DBUS_SESSION_BUS_ADDRESS", bus.output.next_line()}});
        EXPECT_EQ(broken.heard(), "refused");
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
