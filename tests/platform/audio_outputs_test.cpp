#include "platform/audio_outputs.h"

#include <gtest/gtest.h>

#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

TEST(AudioOutputs, TheDefaultOneIsReportedAtEveryChange) {
    if (test::played_part() == "follower") {
        ASSERT_TRUE(follow_default_audio_output([](const std::optional<AudioOutput>& output) {
            test::say(output ? output->id + ": " + output->name : "none");
        }));
        test::wait_to_be_killed();
    }
    const test::TemporaryFolder home;
    const std::string socket = home / "sound";
    const std::vector<EnvironmentChange> environment{{"HOME", home.path().native()},
                                                     {"XDG_RUNTIME_DIR", home.path().native()},
                                                     {"PULSE_SERVER", "unix:" + socket}};
    test::SecondProcess follower("follower", environment);
    EXPECT_EQ(follower.heard(), "none");  // there is no sound server yet

    const auto load = [](const std::string& module) { return "--load=" + module; };
    const auto device = [](const std::string& name, const std::string& description) {
        return "module-null-sink sink_name=" + name + " sink_properties=device.description=" + description;
    };
    const auto server = start_program(
        {.program = "/usr/bin/pulseaudio",
         .arguments = {"-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--disable-shm",
                       load(device("hall", "Hall")), load(device("desk", "Desk")),
                       load("module-native-protocol-unix auth-anonymous=1 socket=" + socket)},
         .environment = environment});
    ASSERT_TRUE(server) << server.error().message();
    EXPECT_EQ(follower.heard(), "hall: Hall");

    const auto tell_server = [&](std::vector<std::string> words) {
        const auto done = run_program(
            {.program = "/usr/bin/pactl", .arguments = std::move(words), .environment = environment});
        ASSERT_TRUE(done) << done.error().message();
        EXPECT_EQ(done->exit_code, 0) << done->errors;
    };
    tell_server({"set-sink-volume", "hall", "50%"});  // nothing that is told
    tell_server({"set-default-sink", "desk"});
    EXPECT_EQ(follower.heard(), "desk: Desk");
    tell_server({"unload-module", "module-null-sink"});
    EXPECT_EQ(follower.heard(), "none");
    tell_server({"load-module", "module-null-sink", "sink_name=new"});
    EXPECT_TRUE(follower.heard().value_or("").starts_with("new: "));
    server->process.kill();
    EXPECT_EQ(follower.heard(), "none");
}

}  // namespace
}  // namespace qv::platform
