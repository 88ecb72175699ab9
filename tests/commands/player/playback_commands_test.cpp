#include "src/commands/player/playback_commands.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <utility>

#include "src/windows/playback/core.h"
#include "tests/support/film.h"
#include "tests/support/interface.h"
#include "tests/support/no_window.h"
#include "tests/support/temporary_folder.h"

namespace qv::commands {
namespace {

// An interface with the real libmpv behind it. Nothing is seen or heard.
class PlaybackCommands : public testing::Test {
protected:
    static void SetUpTestSuite() {
        folder = new test::TemporaryFolder;
        test::make_film(*folder / "film.mkv", "0.4");
        std::ofstream(*folder / "no film.mkv") << "Once upon a time";
    }
    ~PlaybackCommands() override { end(); }
    static void TearDownTestSuite() { delete std::exchange(folder, nullptr); }

    // The core's threads may hold the interface, and with it the player, for as long as they send an event.
    void TearDown() override { destroy_mpv_core(*player_); }

    void start(bool muted = false, const std::filesystem::path& libmpv = windows::libmpv_path()) {
        end();
        player_ = windows::new_player_state(libmpv, muted, {});
        player_->threads = {};
        player_->window = &window_;
        Commands commands;
        add_playback_commands(commands, player_);
        interface_ = std::make_unique<test::TestInterface>(std::move(commands).modules().value());
        interface_->run(R"(
            globalThis.mpv = native("mpv");
            globalThis.next = (name) => new Promise((done) => {
                const off = mpv.on("event", (e) => { if (e.event === name) { off(); done(e); } });
            });
            globalThis.play = (file) => {
                const end = next("end-file");
                mpv.command("loadfile", [file]);
                return end;
            };)");
    }
    std::string run(const std::string& body) { return interface_->run(body); }
    static std::string file(const char* name) { return "\"" + (*folder / name).native() + "\""; }

    test::NoWindow window_;
    std::shared_ptr<windows::PlayerState> player_;
    std::unique_ptr<test::TestInterface> interface_;

private:
    // A thread of the core may be the last to let go of the interface, and with it of the player.
    void end() {
        if (player_) windows::destroy_mpv_core(*player_);
    }

    static inline test::TemporaryFolder* folder = nullptr;
};

TEST_F(PlaybackCommands, PlaysAndReportsToTheInterface) {
    start();
    EXPECT_EQ(run(R"(return mpv.init([["ao", "null"], ["vo", "x11"], ["wid", 5], ["sid", null]],
                                     [["pause", "flag"], ["duration", "double"]]))"),
              "null");
    EXPECT_EQ(run("globalThis.heard = []; mpv.on('event', (e) => heard.push(e));"
                  "return play(" +
                  file("film.mkv") + ")"),
              R"({"event":"end-file","reason":"eof","error":0,"playlist_entry_id":1,)"
              R"("playlist_insert_id":0,"playlist_insert_num_entries":0})");
    EXPECT_EQ(run("return heard.find((e) => e.event === 'start-file')"),
              R"({"event":"start-file","playlist_entry_id":1})");
    EXPECT_EQ(run("return heard.find((e) => e.name === 'duration' && e.data)"),
              R"({"event":"property-change","name":"duration","data":0.4,"id":2})");
    EXPECT_EQ(run("return ['file-loaded', 'playback-restart'].map((n) => heard.some((e) => e.event === n))"),
              "[true,true]");
}

TEST_F(PlaybackCommands, GoesOnAfterWhatCannotBePlayed) {
    start();
    run("mpv.init([['ao', 'null']], [])");
    for (const char* name : {"no film.mkv", "gone.mkv"}) {
        EXPECT_EQ(
            run(std::string("const e = await play(") + file(name) + "); return [e.reason, e.error < 0]"),
            R"(["error",true])")
            << name;
    }
    EXPECT_EQ(run("return (await play(" + file("film.mkv") + ")).reason"), R"("eof")");
}

TEST_F(PlaybackCommands, SetsAndReadsProperties) {
    start();
    run("mpv.init([['ao', 'null']], [])");
    const std::pair<const char*, const char*> cases[] = {
        {"return mpv.setProperty('pause', true)", "null"},
        {"return mpv.getProperty('pause', 'flag')", "true"},
        {"return mpv.getProperty('pause', 'Flag')", R"("yes")"},
        {"mpv.setProperty('volume', 50); return mpv.getProperty('volume', 'int64')", "50"},
        {"mpv.setProperty('speed', 1.5); return mpv.getProperty('speed', 'double')", "1.5"},
        {"mpv.setProperty('title', null); return mpv.getProperty('title', '')", R"("")"},
        {"mpv.command('set', ['pause', false]); return mpv.getProperty('pause', 'flag')", "false"},
        {"mpv.command('add', [null, 'volume', 5]); return mpv.getProperty('volume', 'string')",
         R"("55.000000")"},
        {"mpv.zoomPan(0.5, 0.25, -1); return mpv.getProperty('video-pan-y', 'double')", "-1"},
        {"mpv.zoomPan(0, NaN, 1)",
         R"("Error: Failed to set property 'video-pan-x' to '': unsupported format for accessing property")"},
        {"return mpv.getProperty('video-pan-y', 'double')", "-1"},
        {"mpv.setProperty('pause', 'perhaps')",
         R"("Error: Failed to set property 'pause' to 'perhaps': unsupported format for accessing property")"},
        {"mpv.getProperty('nothing', 'double')",
         R"("Error: Failed to get property 'nothing': property not found")"},
        {"mpv.command('dance', [])", R"("Error: mpv command 'dance' failed: invalid parameter")"},
        {"mpv.setProperty('a\\0b', 1)", R"("Error: a\u0000b contains a NUL")"},
        {"mpv.command('seek', ['1\\0'])", R"("Error: 1\u0000 contains a NUL")"},
        {"mpv.init([], [])", R"("Error: mpv is already initialized")"},
        {"return mpv.unload(true)", "false"},
    };
    for (const auto& [script, answer] : cases) EXPECT_EQ(run(script), answer) << script;

    run("mpv.command('set', ['keepaspect', 'no'])");
    EXPECT_FALSE(player_->picture.layout.get().keepaspect);
    run("mpv.setProperty('hwdec', 'auto'); mpv.setProperty('contrast', 5);"
        "mpv.setProperty('hue', 1); mpv.setProperty('contrast', 7)");
    const windows::PictureOptions kept = player_->picture_options.get();
    EXPECT_EQ(kept.hwdec, "auto");
    const windows::MpvOptions last(kept.options.end() - 2, kept.options.end());
    EXPECT_EQ(last, (windows::MpvOptions{{"hue", "1"}, {"contrast", "7"}}));
}

TEST_F(PlaybackCommands, StaysMutedWhateverTheInterfaceAsksFor) {
    start(true);
    run("mpv.init([['ao', 'pulse'], ['volume', 80]], [])");
    run("mpv.setProperty('volume', 80); mpv.setProperty('mute', false); mpv.command('cycle', ['mute']);"
        "mpv.command('set', ['volume', 70])");
    EXPECT_EQ(run("return ['volume', 'mute', 'ao'].map((n) => mpv.getProperty(n, 'string'))"),
              R"(["0.000000","yes","null"])");
}

TEST_F(PlaybackCommands, EveryFailureOfTheStartLeavesRoomForTheNext) {
    start();
    const std::string idle = R"("Error: mpv is not initialized")";
    EXPECT_EQ(run("mpv.getProperty('pause', 'flag')"), idle);
    EXPECT_EQ(run("mpv.command('stop', [])"), idle);
    EXPECT_EQ(run("return mpv.destroy()"), "null");
    EXPECT_EQ(run("mpv.init([['volume', 'loud']], [])"),
              R"("Error: Error setting option 'volume' to 'loud': error setting option")");
    EXPECT_EQ(run("mpv.init([['an-option-of-tomorrow', 1]], [['a\\0', 'flag']])"),
              R"("Error: a\u0000 contains a NUL")");
    EXPECT_EQ(run("mpv.init([['a', 1, 2]], [])").substr(0, 38), R"("Error: native:mpv.init: argument 1: i)");
    player_->window = nullptr;
    EXPECT_EQ(run("mpv.init([], [])"), R"("Error: no video surface")");
    player_->window = &window_;
    EXPECT_EQ(run("return mpv.init([], [])"), "null");
    EXPECT_EQ(run("mpv.destroy(); mpv.setProperty('pause', true)"), idle);
    EXPECT_EQ(run("return mpv.init([], [])"), "null");
}

// As a viewer does with a key that mpv itself listens to.
TEST_F(PlaybackCommands, StartsAgainAfterMpvHasQuit) {
    start();
    run("mpv.init([['ao', 'null']], [])");
    EXPECT_EQ(run("const end = next('shutdown'); mpv.command('quit', []); return end"),
              R"({"event":"shutdown"})");
    run("mpv.getProperty('pause', 'flag')");  // whatever it answers, it must answer
    run("mpv.destroy(); mpv.init([['ao', 'null']], [])");
    EXPECT_EQ(run("return (await play(" + file("film.mkv") + ")).reason"), R"("eof")");
}

TEST_F(PlaybackCommands, NamesALibraryThatIsNoLibmpv) {
    start(false, "/nowhere/libmpv.so");
    EXPECT_EQ(run("mpv.init([], [])"),
              R"("Error: loading libmpv from /nowhere/libmpv.so: LoadLibraryExW failed")");
    start(false, "libz.so.1");
    EXPECT_EQ(run("mpv.init([], [])"), R"("Error: mpv_create: GetProcAddress failed")");
}

}  // namespace
}  // namespace qv::commands
