// The real player from tools/package to its removal.
#include <gmock/gmock.h>

#include "platform/file_lock.h"
#include "platform/updater.h"
#include "src/installer/signing_key.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/nginx.h"
#include "tests/support/results.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class InstalledCopy : public testing::Test {
protected:
    void run(const std::filesystem::path& program, std::vector<std::string> arguments,
             int exit_code = 0) const {
        auto command = player.command(std::move(arguments));
        command.program = program;
        const auto done = platform::run_program(command).value();
        ASSERT_EQ(done.exit_code, exit_code) << done.errors;
    }
    void package(std::vector<std::string> arguments, int exit_code = 0) const {
        arguments.insert(arguments.end(), {"--fast", "--build", build});
        run(QV_SOURCE_FOLDER "/tools/package", std::move(arguments), exit_code);
    }
    void publish(const std::string& version, const std::string& interface) const {
        player.write("script.js", interface);
        package({version, "key", "releases", "--interface", "script.js"});
    }

    VirtualDisplay display;
    Player player;
    const std::filesystem::path build = player.program.parent_path();
};

TEST_F(InstalledCopy, UpdateLeftWaitingIsAppliedAtTheFirstStartWithoutAnotherWindow) {
    package({"--new-key", "key"});
    publish("1.0.0", "console.log('one')");
    const auto setup = player.folder / "releases/Quorvane2-setup";
    run(setup, {"--portable", "stick"});
    run(setup, {"uninstall"}, 1);  // which is no folder's name
    publish("1.1.0", "console.log('two ' + native('mpv').takePendingFiles()); ui.close()");
    const platform::Installation copy(player.folder / "stick");
    EXPECT_TRUE(player.has("stick/current/resources/THIRD-PARTY-NOTICES.md"));
    player.program = copy.current() / "quorvane2";
    player.environment.push_back({"QVUI_DATA_DIR", {}});
    const auto log = [&] { return player.text_of("stick/Quorvane2-data/updater.log"); };

    auto command = player.command();
    command.output = platform::Stream::pipe;
    auto window = platform::start_program(command).value();
    ASSERT_EQ(window.output.next_line(), "one");
    EXPECT_THAT(log(), ContainsRegex("first run 1.0.0\n[^\n]* start version 1.0.0 "));

    const auto updater = platform::Updater::open(player.folder / "releases", copy).value();
    const auto update = updater->check().value().value();
    ASSERT_EQ(update.deltas.size(), 1u);
    EXPECT_LT(update.deltas[0].size, update.target.size / 5);
    ASSERT_OK(updater->download(update, {}));
    EXPECT_EQ(player.run().exit_code, 0);  // handed to the open window
    EXPECT_EQ(copy.manifest().value().version, "1.0.0");
    window.process.kill();
    window.process.wait();
    ASSERT_TRUE(
        eventually([&] { return platform::FileLock::try_exclusive(copy.running_lock()).has_value(); }));

    // From within the folder that the update replaces.
    player.write("stick/film.mkv", "");
    command = player.command({"../film.mkv"});
    command.folder = copy.current();
    const auto done = platform::run_program(command).value();
    EXPECT_THAT(done.output, testing::MatchesRegex("two /.*/stick/film.mkv\n")) << done.errors;
    for (const char* line : {"hook before-update (obsolete) 1.0.0\n", "hook after-update 1.1.0\n",
                             "updater INFO version 1.1.0 is installed\n", "restarted after update 1.1.0\n",
                             "title Quorvane 2 1.1.0\n"}) {
        EXPECT_THAT(log(), HasSubstr(line));
    }
    EXPECT_THAT(log(), Not(HasSubstr("first run 1.1.0")));

    // As if an update had moved the program away while it was loading.
    std::filesystem::copy(copy.current(), copy.staging());
    player.write("stick/.updater/staging/interface.js", "console.log('outdated'); ui.close()");
    player.program = copy.staging() / "quorvane2";
    EXPECT_EQ(player.run().output, "two \n");

    run(copy.helper(), {"uninstall"});
    EXPECT_THAT(log(), HasSubstr("hook before-uninstall 1.1.0\n"));
    EXPECT_FALSE(player.has("stick/current"));
}

TEST_F(InstalledCopy, IsNotPackedWithAnInterfaceThatCannotBeRead) {
    package({"--new-key", "key"});
    publish("1.0.0", "native('not run').here; await 0; return");
    player.write("script.js", "let volume = ;");
    package({"1.1.0", "key", "releases", "--interface", "script.js"}, 1);
    EXPECT_FALSE(player.has("releases/Quorvane2-1.1.0-full.qvpkg"));
}

TEST_F(InstalledCopy, UpdatesItselfByDeltasFromASignedFeedAndKeepsTheViewersData) {
    RUN_IN_OWN_NETWORK();
    package({"--new-key", "key"});
    publish("1.0.0", R"(
        const mpv = native("mpv");
        localStorage.setItem("volume", "80");
        console.log(JSON.stringify(await mpv.updateCheck()));
        for (let state = mpv.updateDownload(); state.phase !== "ready" && !state.error; state = mpv.updateState())
            await new Promise((done) => setTimeout(done, 10));
        mpv.updateApply();
    )");
    run(player.folder / "releases/Quorvane2-setup", {"--portable", "stick"});
    publish("2.0.0", "");
    player.write("notes.md", "Faster.");
    player.write("script.js", R"(
        const notes = JSON.stringify(await native("mpv").updateInstalledNotes());
        console.error("three", notes, localStorage.getItem("volume"), (await native("mpv").updateCheck()).phase);
        ui.close();
    )");
    package({"3.0.0", "key", "releases", "--interface", "script.js", "--notes", "notes.md"});

    const Nginx nginx(player.folder / "releases");
    const auto key = installer::SigningKey::load(player.folder / "key").value().public_key().value();
    player.program = player.folder / "stick/current/quorvane2";
    player.environment.insert(
        player.environment.end(),
        {{"QVUI_DATA_DIR", {}}, {"QVUI_UPDATE_FEED", nginx.url("/")}, {"QVUI_UPDATE_KEY", key}});
    player.write("stick/Quorvane2-data/mpv.conf", "deband=yes\n");
    const auto first = player.run();
    ASSERT_EQ(first.output, R"({"phase":"available","version":"3.0.0","notes":"Faster.","percent":null,)"
                            R"("error":null,"portable":true,"blocked":null})"
                            "\n")
        << first.errors;

    const auto output = [&] { return player.text_of("stick/Quorvane2-data/quorvane.log"); };
    ASSERT_TRUE(eventually([&] { return output().contains("exit clean="); }, std::chrono::minutes(2)))
        << player.text_of("stick/Quorvane2-data/updater.log");
    EXPECT_THAT(output(),
                HasSubstr(R"(three {"version":"3.0.0","notes":"Faster.","restarted":true} 80 idle)"));
    EXPECT_EQ(player.text_of("stick/Quorvane2-data/mpv.conf"), "deband=yes\n");
    const std::string feed = "/releases.stable.json - 200", signature = "/releases.stable.json.sig - 200";
    EXPECT_THAT(nginx.requests(6),
                testing::ElementsAre(feed, signature, "/Quorvane2-2.0.0-delta.qvpkg - 200",
                                     "/Quorvane2-3.0.0-delta.qvpkg - 200", feed, signature));
}

}  // namespace
}  // namespace qv::test
