// The real player's ways into an update. The new version is a shell script, which keeps its package small.
#include <gmock/gmock.h>

#include <csignal>
#include <random>

#include "platform/file_lock.h"
#include "src/installer/release.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/nginx.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

// Writes a line for each change of the state, until the update is ready.
const std::string download_script = R"(
    const mpv = native("mpv");
    await mpv.updateCheck();
    for (let state = mpv.updateDownload(), shown; shown !== "ready 100"; state = mpv.updateState()) {
        const line = state.error ?? `${state.phase} ${state.percent}`;
        if (line !== shown) console.log(shown = line);
        if (state.error) ui.close();
        await new Promise((done) => setTimeout(done, 1));
    }
)";

class PlayerUpdates : public testing::Test {
protected:
    void install(const std::string& interface) {
        const auto helper = player.program.parent_path() / platform::helper_name;
        player.install(interface, "copy/current");
        ASSERT_OK(platform::copy_plain_file(helper, copy.helper()));
        ASSERT_OK(platform::create_folders(copy.state()));
        player.write("copy/current/manifest.json", platform::write_package_manifest(manifest("1.0.0")));
        player.environment.push_back({"QVUI_UPDATE_FEED", releases.native()});
    }
    // Version 2.0.0 notes each start that is no hook's in the file "started".
    void publish(const std::string& resource = "") {
        publish(fmt::format("#!/bin/sh\n[ -n \"$1\" ] || echo two >> {}/started\n", player.folder.native()),
                resource, "2.0.0");
    }
    void publish(const std::string& program, const std::string& resource, const std::string& version) {
        const auto key = installer::SigningKey::create(player.folder / "key").value();
        const installer::PackedFiles files{{"quorvane2", {program, true}},
                                           {std::string(platform::helper_name), {"#!/bin/sh\n", true}},
                                           {"resource", {resource}}};
        ASSERT_OK(add_release(releases, {manifest(version), files}, key, installer::Compression::fast));
        player.environment.push_back({"QVUI_UPDATE_KEY", key.public_key().value()});
    }
    // Runs the player to its end, and its helper too.
    void expect_update(const std::string& started, const std::string& logged, int exit_code = 0) {
        const auto done = player.run();
        EXPECT_EQ(done.exit_code, exit_code) << done.errors;
        EXPECT_TRUE(eventually([&] {
            return log().contains("version 2.0.0 is installed") && player.text_of("started") == started &&
                   platform::FileLock::try_exclusive(copy.helper_lock());
        })) << log();
        EXPECT_THAT(log(), HasSubstr(logged));
    }
    // Such a start says so after QVUI_UPDATE_DELAY.
    void kill_the_start_that_follows_a_failed_update() {
        const std::string line = " update not looked for: the last one has just failed";
        ASSERT_TRUE(eventually([&] { return log().contains(line); })) << log();
        const std::string text = log();
        EXPECT_EQ(text.find("updater started"), text.rfind("updater started")) << text;
        ::kill(std::stoi(text.substr(text.rfind(' ', text.find(line) - 1))), SIGKILL);
        ASSERT_TRUE(
            eventually([&] { return platform::FileLock::try_exclusive(copy.running_lock()).has_value(); }));
    }
    std::string log() const { return player.text_of("data/updater.log"); }

    static platform::PackageManifest manifest(const std::string& version) {
        return {.id = "Quorvane2", .version = version, .channel = "stable", .program = "quorvane2"};
    }

    VirtualDisplay display;
    Player player;
    const platform::Installation copy{player.folder / "copy"};
    const std::filesystem::path releases = player.folder / "releases";
};

TEST_F(PlayerUpdates, AtQuitAndStaysClosed) {
    install(download_script + "ui.close()");
    publish();
    expect_update("", "updater started for 2.0.0 at quit (silent, no restart)\n");
}

TEST_F(PlayerUpdates, InARestart) {
    install(download_script + "mpv.restart()");
    publish();
    expect_update("two\n", "updater started for 2.0.0 (silent, restart)\n");
}

TEST_F(PlayerUpdates, AtOnceWhenAsked) {
    install(download_script + "mpv.updateApply()");
    publish();
    expect_update("two\n", "closing the window for the update\n");
}

TEST_F(PlayerUpdates, UnaskedAfterTheDelay) {
    install("");
    publish();
    player.environment.push_back({"QVUI_UPDATE_DELAY", "+0"});
    expect_update("two\n", "closing the window for the update\n");
}

TEST_F(PlayerUpdates, KeepsThePlaceInTheFilmThatAnUnaskedOneEnds) {
    RUN_IN_OWN_NETWORK();
    install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    publish();
    make_film(player.folder / "film.mkv", "60");
    const auto socket = player.folder / "socket";
    player.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + socket.native()});
    StandInService server;
    for (const platform::FolderEntry& file : platform::readable_entries(releases)) {
        server.answer_with("/" + file.path.filename().native(),
                           [socket, path = file.path](const std::string&) {
                               MpvRemote mpv(socket);  // nothing comes before the film plays
                               EXPECT_TRUE(eventually([&] {
                                   return mpv.command({"expand-text", "${?time-pos:yes}"}).text() == "yes";
                               }));
                               return http_answer(200, platform::read_file(path).value());
                           });
    }
    player.environment.push_back({"QVUI_UPDATE_FEED", server.url()});
    player.environment.push_back({"QVUI_UPDATE_DELAY", "0"});
    EXPECT_EQ(player.run({"film.mkv"}).exit_code, 0);
    const auto places = platform::readable_entries(player.folder / "data/mpv-home/watch_later");
    ASSERT_EQ(places.size(), 1) << log();
    EXPECT_THAT(platform::read_file(places.front().path).value(), HasSubstr("start="));
}

TEST_F(PlayerUpdates, UnaskedWhenTheInterfaceDoesNotStart) {
    RUN_IN_OWN_NETWORK();
    install("native('mpv').initt()");
    publish();
    const Nginx nginx(releases);
    player.environment.push_back({"QVUI_UPDATE_FEED", nginx.url()});
    expect_update("two\n", "updater started for 2.0.0 (silent, restart)\n", 2);
}

TEST_F(PlayerUpdates, NotUnaskedAgainAfterAFailureUntilTheNextStart) {
    install("");
    std::string lacks_a_library = platform::read_file("/bin/true").value();
    lacks_a_library.replace(lacks_a_library.find("libc.so.6"), 4, "gone");
    publish(lacks_a_library, "", "1.5.0");
    player.environment.push_back({"QVUI_UPDATE_DELAY", "0"});

    EXPECT_EQ(player.run().exit_code, 0);
    kill_the_start_that_follows_a_failed_update();

    std::filesystem::remove(player.folder / "key");
    std::filesystem::remove_all(releases);
    publish();
    expect_update("two\n", "updater started for 2.0.0 (silent, restart)\n");
}

TEST_F(PlayerUpdates, NotUnaskedWhereEachStartFindsTooLittleRoomForIt) {
    RUN_IN_OWN_NETWORK();
    install("");
    configure_network("mount -t tmpfs -o size=500k tmpfs " + copy.state().native());
    publish(std::string(1'000'000, ' '));
    player.environment.push_back({"QVUI_UPDATE_DELAY", "0"});
    EXPECT_EQ(player.run().exit_code, 0);
    kill_the_start_that_follows_a_failed_update();

    ASSERT_OK(platform::remove_file(player.folder / "data/updater.log"));
    const auto evening = platform::start_program(player.command()).value();
    kill_the_start_that_follows_a_failed_update();
    EXPECT_EQ(evening.process.wait(), 128 + SIGKILL);
}

TEST_F(PlayerUpdates, SilentServerDoesNotHoldUpTheExit) {
    RUN_IN_OWN_NETWORK();
    StandInService server;
    server.answer("/releases.stable.json", http_silence);
    install(R"(
        const mpv = native("mpv");
        mpv.updateCheck();
        while (mpv.updateState().phase !== "checking") await new Promise((done) => setTimeout(done, 1));
        ui.close();
    )");
    player.environment.push_back({"QVUI_UPDATE_FEED", server.url()});
    const auto done = player.run();
    EXPECT_EQ(done.exit_code, 0) << done.errors;  // 1: the check had to be left behind
}

// Each run gets a few lines further, so the rounds end. To kill more often: --gtest_repeat.
TEST_F(PlayerUpdates, ThoughKilledAgainAndAgainDuringTheDownload) {
    RUN_IN_OWN_NETWORK();
    const auto seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::string resource(1 << 20, ' ');
    for (char& byte : resource) byte = static_cast<char>(random());
    install(download_script);
    publish(resource);
    const Nginx nginx(releases, "limit_rate 1m;");
    player.environment.push_back({"QVUI_UPDATE_FEED", nginx.url()});

    int kills = 0;
    for (; !player.has("started"); ++kills) {
        ASSERT_LT(kills, 100) << log();
        auto command = player.command();
        command.output = platform::Stream::pipe;
        auto run = platform::start_program(command).value();
        for (auto lines = 3 + random() % 8; lines > 0; --lines) {
            const auto line = run.output.next_line();
            ASSERT_TRUE(line || player.has("started")) << "neither version starts\n" << log();
            if (!line || line == "ready 100") break;
            ASSERT_THAT(*line, testing::MatchesRegex("downloading [0-9]+|preparing null"));
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
        run.process.kill();
        run.process.wait();
    }
    EXPECT_TRUE(player.text_of("copy/current/resource") == resource);
    fmt::print("killed {} times\n", kills - 1);
}

}  // namespace
}  // namespace qv::test
