#include "src/commands/player/file_commands.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <string>
#include <thread>
#include <utility>

#include "platform/files.h"
#include "src/media/commands/media_commands.h"
#include "src/media/disk_wait.h"
#include "src/media/private_media.h"
#include "src/media/services/media_services.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/interface.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::commands {
namespace {

TEST(FileCommands, AnswerAsInterfacesExpect) {
    const test::TemporaryFolder home;
    const test::TemporaryVariable data("QVUI_DATA_DIR", home.path().native());
    const test::TemporaryVariable trash("XDG_DATA_HOME", home.path().native());
    const test::TemporaryVariable disk_of_trash("HOME", home.path().native());
    for (const char* name : {"a.mkv", ".b.mkv", "Secret/c.mkv"}) {
        ASSERT_TRUE(platform::create_folders((home / name).parent_path()));
        ASSERT_TRUE(platform::replace_file(home / name, std::string(131'072, '\0')));
    }
    media::set_private_media({.paths = {home / "Secret"}});

    Commands commands;
    const auto media = std::make_shared<media::MediaServices>("/nonexistent");
    media->forget_copies = [](const auto&, const auto&) {};
    add_file_commands(commands, windows::new_player_state({}, false, {}), media);
    media::add_analysis_commands(commands, media);
    test::TestInterface interface(std::move(commands).modules().value());
    interface.run("globalThis.mpv = native('mpv'); globalThis.home = '" + home.path().native() + "/'");
    const std::pair<const char*, std::string> cases[] = {
        {"folderEntries(home + 'none.mkv')", "[\"" + (home / "a.mkv").native() + "\"]"},
        {"folderEntries('')", R"("Error: the file has no parent directory")"},
        {"pathsExist([home, home + 'none', ''])", "[true,false,false]"},
        {"externalTrackDirs(home + 'a.mkv')", R"({"subs":[],"audio":[]})"},
        {"releaseHash(home + 'a.mkv')", R"({"hash":"0000000000020000","size":131072})"},
        {"releaseHash(home + 'Secret/c.mkv')", R"("Error: private")"},
        {"releaseHash('https://a.example')", R"("Error: not a local file")"},
        {"trashFile('a.mkv')", R"("Error: not an absolute path")"},
        {"trashFile(home)", R"("Error: not a file")"},
        {"subtitleFontsList()", "[]"},
        {"subtitleFontAdd(home + 'a.mkv')", R"("Error: font_invalid")"},
        {"subtitleFontRemove('a/b.ttf')", R"("Error: invalid font name")"},
        {"subtitleFontsDir()", "\"" + (home / "subtitle-fonts").native() + "\""},
    };
    for (const auto& [call, expected] : cases) {
        EXPECT_EQ(interface.run("return mpv." + std::string(call)), expected) << call;
    }
    media::set_private_media({});

    // Each of them answers all the same while its disk does not.
    test::run_in_fresh_process([&] {
        using std::chrono_literals::operator""s;
        test::SilentDisk disk(home.path());
        interface.run("globalThis.film = home + 'a.mkv'; globalThis.answers = {}");
        const auto start = [&](const std::string& call) {
            interface.run(
                fmt::format("answers['{0}'] = null; mpv.{0}.catch(({{ message }}) => message)"
                            ".then((answer) => (answers['{0}'] = [answer]))",
                            call));
        };
        const auto answer_to = [&](const std::string& call) {
            return interface.run("return answers['" + call + "']");
        };
        // Returns when all calls have their answers, or time is up.
        const auto wait = [&](const auto& while_waiting) {
            const auto are_there = [&] {
                while_waiting();
                return interface.run("return Object.values(answers).every(Boolean)") == "true";
            };
            EXPECT_TRUE(test::eventually(are_there, 30s));
        };

        const std::string silence = R"(["the disk does not answer"])";
        const std::pair<std::string, std::string> silent_cases[] = {
            {"externalTrackDirs(film)", R"([{"subs":[],"audio":[]}])"},
            {"folderEntries(film)", silence},
            {"pathsExist([film])", silence},
            {"releaseHash(film)", silence},
            {"cropDetect(film)", silence},
            {"frameStepProbe(film, 0)", silence},
            {"containerTitles([film])", silence},
            {"audioTrackNumbers([film])", silence},
            {"audioDurations([film])", silence},
            {"trashFile(film)", silence},
        };
        disk.fall_silent();
        for (const auto& each : silent_cases) start(each.first);
        wait([] {});
        for (const auto& [call, expected] : silent_cases) EXPECT_EQ(answer_to(call), expected) << call;

        // One that is slow has not fallen silent.
        const auto wake_briefly = [&] {
            std::this_thread::sleep_for(4s);
            disk.answer();
            disk.fall_silent();
        };
        const std::string slow_call = "audioDurations([film, film])";
        const auto began = std::chrono::steady_clock::now();
        start(slow_call);
        wait(wake_briefly);
        EXPECT_EQ(answer_to(slow_call), "[[null,null]]");
        EXPECT_GT(std::chrono::steady_clock::now() - began, media::film_disk_timeout);
        disk.answer();

        // What was refused does not happen later, and nothing calls back a move that has begun.
        ASSERT_TRUE(platform::path_exists(home / "a.mkv"));
        const auto silence_at_move = std::async(std::launch::async, [&] { disk.fall_silent_at_rename(); });
        std::this_thread::sleep_for(1s);
        start("trashFile(film)");
        wait([] {});
        EXPECT_EQ(answer_to("trashFile(film)"),
                  R"(["the disk does not answer, and may still move the file to the Recycle Bin"])");
        disk.answer();
        EXPECT_TRUE(test::eventually([&] { return !platform::path_exists(home / "a.mkv"); }));
    });
}

}  // namespace
}  // namespace qv::commands
