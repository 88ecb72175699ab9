// Several real windows of one player, side by side. This test itself takes part as one more window without a
// picture: it asks the first player and saves changes as a window that was opened by another does.
#include <gmock/gmock.h>
#include <signal.h>

#include <chrono>
#include <filesystem>

#include <fmt/format.h>

#include "base/json.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "src/guests/first_player.h"
#include "src/guests/guest_changes.h"
#include "src/guests/guest_folder.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/plugin_package.h"
#include "tests/support/temporary_variable.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// Runs what it is started with, if that is a script, and does for other windows what a first player has to.
constexpr const char* interface = R"(
    const mpv = native("mpv");
    const name = mpv.isGuest() ? `guest ${mpv.guestIndex()}` : "first";
    const say = (text) => console.log(`${name}: ${text}`);
    let number = 0;
    const save = (k, v) => mpv.saveGuestChanges(JSON.stringify({ n: ++number, changes: [{ k, v }] }));

    async function serve() {
        for (const changes of mpv.takeGuestChanges()) {
            for (const { k, v } of JSON.parse(changes).changes) {
                localStorage.setItem(k, v);
                say(`${k} is ${v}`);
                if (k === "close") ui.close();
            }
        }
        for (const { id, paths } of mpv.takeWindowRequests()) {
            const refused = paths.includes("js://refuse") ? "not today" : "";
            if (!refused) await mpv.openWindow(paths);
            mpv.answerWindowRequest(id, refused);
        }
    }
    mpv.on("window", serve);
    serve();
    say("ready");
    for (const source of mpv.takePendingFiles()) {
        const script = source.replace("js://", "");
        await new Function("mpv", "say", "save", `return (async () => {${script}})()`)(mpv, say, save);
    }
)";

struct GuestWindows : testing::Test {
    GuestWindows() {
        player.write("interface.js", interface);
        fs::create_directory(player.folder / "run");
        player.environment.push_back({"QVUI_PAYLOAD", (player.folder / "interface.js").native()});
        player.environment.push_back({"QV_GUEST_DIR", {}});
    }
    ~GuestWindows() override {
        for (const auto& folder : guest_folders()) {
            const auto process = guests::read_guest_pid(folder);
            if (process) ::kill(static_cast<pid_t>(*process), SIGKILL);
        }
    }

    platform::Started start(std::vector<std::string> arguments = {}) const {
        auto command = player.command(std::move(arguments));
        command.output = platform::Stream::pipe;
        command.errors = platform::Stream::same;
        return platform::start_program(command).value();
    }
    std::vector<fs::path> guest_folders() const {
        std::vector<fs::path> folders;
        const auto entries = platform::list_folder(player.folder / "data/cache/guests");
        for (const auto& entry : entries.value_or(std::vector<platform::FolderEntry>())) {
            folders.push_back(entry.path);
        }
        return folders;
    }
    // What the first player answers to a window that wants another one opened.
    std::string open_window(const std::string& source) const {
        const auto asked = guests::ask_first_player(guests::guest_pipe_name(player.folder / "data"),
                                                    write_json(JsonArray{source}));
        if (!asked) return asked.error().message();
        return *asked == guests::AskOutcome::done ? "opened" : "not asked";
    }
    static std::string save(const std::string& key, const std::string& value) {
        const auto saved =
            guests::send_guest_changes(fmt::format(R"({{"changes":[{{"k":"{}","v":"{}"}}]}})", key, value))();
        return saved ? "saved" : saved.error().message();
    }

    VirtualDisplay display;
    Player player;
    // This process as a window of the same player.
    TemporaryVariable guest{"QV_GUEST_DIR", (player.folder / "this test").native()};
    TemporaryVariable origin{"QV_GUEST_ORIGIN", (player.folder / "data").native()};
    TemporaryVariable session{"XDG_RUNTIME_DIR", (player.folder / "run").native()};
};

TEST_F(GuestWindows, ShareWhatTheyKeepAndOutliveEachOther) {
    player.write("data/opensubtitles.key", "a key");
    platform::Started first = start();
    EXPECT_EQ(first.output.next_line(), "first: ready");

    EXPECT_EQ(open_window("js://await save('colour', 'red')"), "opened");
    EXPECT_EQ(first.output.next_line(), "guest 1: ready");
    EXPECT_EQ(first.output.next_line(), "first: colour is red");
    ASSERT_EQ(guest_folders().size(), 1U);
    const fs::path kept = guest_folders().front();
    EXPECT_EQ(platform::read_file(kept / "opensubtitles.key"), "a key");
    EXPECT_EQ(fs::canonical(kept / "cache/shaders"), fs::canonical(player.folder / "data/cache/shaders"));
    EXPECT_EQ(open_window("js://refuse"), "not today");

    EXPECT_EQ(open_window("js://"), "opened");
    EXPECT_EQ(first.output.next_line(), "guest 2: ready");
    for (const fs::path& folder : guest_folders()) {
        if (folder == kept) continue;
        ::kill(static_cast<pid_t>(guests::read_guest_pid(folder).value()), SIGKILL);
        EXPECT_TRUE(eventually([&] { return !fs::exists(folder); }));
    }
    EXPECT_THAT(guest_folders(), ElementsAre(kept));

    EXPECT_EQ(save("close", "now"), "saved");
    EXPECT_EQ(first.process.wait(), 0);
    EXPECT_EQ(save("colour", "blue"), "saved");
    EXPECT_THAT(player.text_of("data/localStorage.json"),
                HasSubstr(R"([["colour","blue"],["close","now"]])"));
    const auto survivor = static_cast<std::uint32_t>(guests::read_guest_pid(kept).value());
    EXPECT_FALSE(platform::wait_for_process(survivor, 0s));
}

TEST_F(GuestWindows, HaveDifferentNumbersAlsoWhenAnEarlierOneHasClosed) {
    platform::Started first = start();
    EXPECT_EQ(first.output.next_line(), "first: ready");
    EXPECT_EQ(open_window("js://"), "opened");
    EXPECT_EQ(first.output.next_line(), "guest 1: ready");
    const fs::path closed = guest_folders().at(0);
    EXPECT_EQ(open_window("js://"), "opened");
    EXPECT_EQ(first.output.next_line(), "guest 2: ready");
    ::kill(static_cast<pid_t>(guests::read_guest_pid(closed).value()), SIGKILL);
    EXPECT_TRUE(eventually([&] { return !fs::exists(closed); }));
    EXPECT_EQ(open_window("js://"), "opened");
    EXPECT_EQ(first.output.next_line(), "guest 3: ready");
}

TEST_F(GuestWindows, ShowAnyNumberOfFilms) {
    platform::Started first = start({R"(js://
        const list = "x".repeat(500000);
        await mpv.openWindow([`js://say("${list}".length)`]).catch((error) => say(error.message));
    )"});
    EXPECT_EQ(first.output.next_line(), "first: ready");
    ASSERT_EQ(first.output.next_line(), "guest 1: ready");
    EXPECT_EQ(first.output.next_line(), "guest 1: 500000");
}

TEST_F(GuestWindows, LeaveBehindWhatTheViewerAddedInThem) {
    player.write("data/config/mpv.conf", "volume=50\n");
    player.write("demo.qvplugin", zip_of(plugin_files("demo")));
    platform::Started first = start();
    EXPECT_EQ(first.output.next_line(), "first: ready");
    EXPECT_EQ(open_window(R"(js://
        mpv.mpvConfSet("speed", "2");
        await mpv.subtitleFontAdd("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
        const plugins = native("plugins");
        const file = mpv.screenshotDir().replace("data/screenshots", "demo.qvplugin");
        const { plugin, incumbent } = await plugins.inspect(file);
        await plugins.install(file, plugin.hash, incumbent, [], [], true);
        say(mpv.screenshotDir());
        ui.close();
    )"),
              "opened");
    EXPECT_EQ(first.output.next_line(), "guest 1: ready");
    EXPECT_EQ(first.output.next_line(), "guest 1: " + (player.folder / "data/screenshots").native());
    EXPECT_TRUE(eventually([&] { return guest_folders().empty(); }));
    EXPECT_EQ(player.text_of("data/config/mpv.conf"), "volume=50\nspeed=2\n");
    EXPECT_TRUE(player.has("data/subtitle-fonts/DejaVuSansMono.ttf"));
    EXPECT_TRUE(player.has("data/plugins/demo/plugin.json"));
}

TEST_F(GuestWindows, OpenTheNextOneThemselvesWhenTheFirstPlayerHasGone) {
    const fs::path root = player.folder / "data/cache/guests";
    player.environment.push_back({"QV_GUEST_ROOT", root.native()});
    player.environment.push_back({"QV_GUEST_DIR", (root / "0123456789abcdef").native()});
    fs::create_directories(root / "0123456789abcdef");
    platform::Started window = start({"js://await mpv.openWindow(['js://say(1 + 1)'])"});
    EXPECT_EQ(window.output.next_line(), "guest 0: ready");
    EXPECT_EQ(window.output.next_line(), "guest 2: ready");
    EXPECT_EQ(window.output.next_line(), "guest 2: 2");
}

}  // namespace
}  // namespace qv::test
