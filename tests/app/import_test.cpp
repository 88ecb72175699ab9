// The real program takes over from an installation of its previous version.
#include <gmock/gmock.h>

#include <filesystem>
#include <map>

#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/web_storage.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

const std::string prelude = R"(
    const old = native("importv1");
    const show = async (answer) =>
        console.log(JSON.stringify(await answer.catch((error) => error.message)).replaceAll(here, ""));
)";

struct Import : ScriptedPlayer {
    Import() { player.environment.push_back({"QVUI_IMPORT_V1", "1"}); }

    std::map<fs::path, std::string> files_in(const fs::path& folder) const {
        std::map<fs::path, std::string> files;
        for (const auto& entry : fs::directory_iterator(folder))
            files[entry.path()] = player.text_of(entry.path());
        return files;
    }
    bool is_owner_only(const std::string& path) const {
        return (fs::status(player.folder / path).permissions() & ~fs::perms::owner_all) == fs::perms::none;
    }
};

TEST_F(Import, BringsSettingsFontsOptionsAndTheKeyOnce) {
    const fs::path storage = player.folder / "local/app.quorvane/EBWebView/Default/Local Storage/leveldb";
    WebStorage(storage).set("quorvane.volume", "70").compact().set("quorvane.name", "Ren\xe9");
    player.write("roaming/app.quorvane/mpv.conf",
                 "sub-font=\"Old Face\"\r\nspeed=2\r\nvolume=40 # quiet\r\nscript=a.lua\r\n");
    player.write("roaming/app.quorvane/opensubtitles.key", "key\r\n");
    const std::string font = player.text_of("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    player.write("local/app.quorvane/subtitle-fonts/Mono.TTF", font);
    player.write("local/app.quorvane/subtitle-fonts/empty.ttf", "");
    player.write("local/app.quorvane/subtitle-fonts/notes.txt", "no font");
    player.write("data/config/mpv.conf", "speed=1.5\n");
    const auto original = files_in(storage);

    const auto done = run(prelude + R"(
        await show(old.importFind());
        for (let round = 0; round < 2; ++round) {
            await show(old.importRead("installed"));
            await show(old.importFiles("installed", true, true, true));
        }
        mpv.init([["ao", "null"], ["idle", true], ...mpv.userMpvConf().options], []);
        for (const [name, format] of [["sub-font", "string"], ["speed", "double"], ["volume", "double"]])
            console.log(mpv.getProperty(name, format));
        ui.close();
    )");
    const std::string entries = R"({"entries":[["quorvane.name","René"],["quorvane.volume","70"]],)";
    EXPECT_EQ(done.output,
              R"([{"id":"installed","kind":"installed","folder":"/roaming/app.quorvane","running":false}])"
              "\n" +
                  entries + R"("files":{"fonts":1,"fontBytes":)" + std::to_string(font.size()) +
                  R"(,"options":2,"apiKey":true}}
{"fonts":1,"options":2,"apiKey":true,"failed":0}
)" + entries + R"("files":{"fonts":0,"fontBytes":0,"options":0,"apiKey":false}}
{"fonts":0,"options":0,"apiKey":false,"failed":0}
Old Face
1.5
40
)") << done.errors;
    EXPECT_THAT(done.errors, HasSubstr("[import] font Mono.TTF not copied: font_exists"));
    EXPECT_TRUE(player.text_of("data/subtitle-fonts/Mono.TTF") == font);
    EXPECT_EQ(player.text_of("data/opensubtitles.key"), "key");
    EXPECT_TRUE(is_owner_only("data/opensubtitles.key"));
    EXPECT_TRUE(is_owner_only("data/import"));
    EXPECT_EQ(files_in(storage), original);
}

TEST_F(Import, RefusesACopyThatIsRunningOrNotThere) {
    const WebStorage running(player.folder / "stick/.data/webview/Default/Local Storage/leveldb");
    const auto done = run(prelude + R"(
        await show(old.importAt(here));
        await show(old.importAt(`${here}/stick`));
        for (const id of [`portable:${here}/stick`, "installed"]) {
            await show(old.importRead(id));
            await show(old.importFiles(id, true, true, true));
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, R"(null
{"id":"portable:/stick","kind":"portable","folder":"/stick","running":true}
"running"
"running"
"not_found"
"not_found"
)") << done.errors;
    EXPECT_FALSE(player.has("data/import"));
}

TEST_F(Import, AStartSweepsOldCopiesAndDoesNotLoadLevelDb) {
    player.write("data/import/1000-0/0/CURRENT", "");
    auto started = start(command("console.log('up')"));
    ASSERT_EQ(started.output.next_line(), "up");
    EXPECT_TRUE(eventually([&] { return !player.has("data/import"); }));
    const std::string libraries = player.text_of("/proc/" + std::to_string(started.process.id()) + "/maps");
    EXPECT_THAT(libraries, HasSubstr("libc.so"));
    EXPECT_THAT(libraries, Not(HasSubstr("libleveldb")));
}

}  // namespace
}  // namespace qv::test
