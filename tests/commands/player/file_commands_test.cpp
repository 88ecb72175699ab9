#include "src/commands/player/file_commands.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <utility>

#include "platform/files.h"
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
    for (const char* name : {"a.mkv", ".b.mkv", "Secret/c.mkv"}) {
        ASSERT_TRUE(platform::create_folders((home / name).parent_path()));
        ASSERT_TRUE(platform::replace_file(home / name, std::string(131'072, '\0')));
    }
    media::set_private_media({.paths = {home / "Secret"}});

    Commands commands;
    add_file_commands(commands, windows::new_player_state({}, false, {}),
                      std::make_shared<media::MediaServices>("/nonexistent"));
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

    // What nobody can tell of a silent disk is answered all the same.
    test::run_in_fresh_process([&] {
        test::SilentDisk disk(home.path());
        disk.fall_silent();
        interface.run(R"(
            globalThis.answers = "";
            const film = home + "a.mkv";
            const calls = [mpv.folderEntries(film), mpv.pathsExist([film]), mpv.releaseHash(film)];
            Promise.all([mpv.externalTrackDirs(film), ...calls.map((call) => call.catch(({ message }) => message))])
                .then((all) => (answers = all)))");
        EXPECT_TRUE(test::eventually([&] { return interface.run("return answers !== ''") == "true"; },
                                     std::chrono::seconds(20)));
        const std::string silence = R"("the disk does not answer")";
        EXPECT_EQ(interface.run("return answers"),
                  fmt::format(R"([{{"subs":[],"audio":[]}},{0},{0},{0}])", silence));
        disk.answer();
    });
}

}  // namespace
}  // namespace qv::commands
