// The player's own interface, run as it is against a module "mpv" that only takes notes. That module sends
// whatever events a test writes down, also in an order that mpv never has. So this tests how the interface
// meets the host; features belong into the real program (tests/app/).
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include <fmt/format.h>

#include "base/json.h"
#include "host/host.h"
#include "host/window.h"
#include "platform/files.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::host {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class InterfaceTest : public testing::Test {
protected:
    InterfaceTest() {
        mpv.event("event");
        mpv.event("open");
        mpv.event("preview");
        mpv.event("window");
        torrents.event("done");
        mpv.at_once("takePendingFiles", {}, [] { return std::vector<std::string>{"/films/a.mkv"}; });
        mpv.at_once("userMpvConf", {}, [] { return JsonObject{{"options", JsonArray()}}; });
        mpv.at_once("takeFullscreenRequest", {}, [] { return false; });
        mpv.at_once("takeWindowRequests", {}, [] { return JsonArray(); });
        mpv.at_once("setProperty", {"name", "value"}, [this](std::string name, Json value) {
            notes.push_back(name + "=" + write_json(value));
        });
        mpv.at_once("command", {"name", "arguments"}, [this](std::string name, JsonArray arguments) {
            notes.push_back(name + write_json(arguments));
            if (notes.back() == R"(keypress["q"])") {
                emit_module_event("mpv", "event", JsonObject{{"event", "shutdown"}});
            }
        });
    }

    bool run() {
        const test::TemporaryFolder folder;
        host::Setup setup;
        setup.package = QV_SOURCE_FOLDER "/interface/interface.js";
        setup.data_folder = folder.path();
        setup.modules.push_back(std::move(mpv));
        setup.modules.push_back(std::move(torrents));
        setup.on_window_ready = on_window_ready;
        const Result<End> end = host::run(std::move(setup));
        EXPECT_TRUE(end) << end.error().message();
        return end && std::get<Closed>(*end).clean;
    }

    test::VirtualDisplay display;
    Module mpv{"mpv"};
    Module torrents{"torrents"};
    std::function<void(Window&)> on_window_ready;
    std::vector<std::string> notes;
};

TEST_F(InterfaceTest, HandsTheViewersHandsToMpv) {
    std::jthread viewer;
    Window* window = nullptr;
    mpv.at_once("init", {"options", "observed"}, [&](Json, Json) {
        viewer = std::jthread([&] {
            while (!window->window().state().visible || !window->place_of("video")) std::this_thread::yield();
            emit_module_event("mpv", "open", JsonObject{{"sources", JsonArray{"/films/b.mkv"}}});
            const std::string actions = fmt::format(
                "xdotool windowfocus --sync {} key shift+a ctrl+Left space mousemove 30 40 click 3 click 5 "
                "key q",
                window->window().id());
            EXPECT_EQ(std::system(actions.c_str()), 0);
        });
    });
    on_window_ready = [&](Window& ready) { window = &ready; };
    EXPECT_TRUE(run());
    std::erase(notes, R"(keyup[""])");
    EXPECT_THAT(
        notes, ElementsAre(R"(set["border","yes"])", R"(loadfile["/films/a.mkv","replace"])",
                           R"(loadfile["/films/b.mkv","replace"])", R"(set["pause","no"])", R"(keydown["A"])",
                           R"(keydown["Ctrl+LEFT"])", R"(keydown["SPACE"])", "mouse[30,40]", "mouse[30,40]",
                           R"(keydown["MBTN_RIGHT"])", "mouse[30,40]", R"(keyup["MBTN_RIGHT"])",
                           R"(keypress["WHEEL_DOWN"])", R"(keypress["q"])"));
    EXPECT_EQ(window->place_of("video"), (Place{0, 0, 1280, 720}));
}

TEST_F(InterfaceTest, ReportsWhatIsNotPlayed) {
    mpv.at_once("init", {"options", "observed"}, [](Json, Json) {
        const auto end = [](int error, int entry) {
            emit_module_event("mpv", "event",
                              JsonObject{{"event", "end-file"},
                                         {"reason", error == 0 ? "eof" : "error"},
                                         {"error", error},
                                         {"playlist_entry_id", entry}});
        };
        end(0, 1);
        emit_module_event("mpv", "event", JsonObject{{"event", "start-file"}, {"playlist_entry_id", 2}});
        for (const int entry : {2, 3, 4, 5, 6, 7}) end(-17, entry);
        emit_module_event("mpv", "event",
                          JsonObject{{"event", "end-file"},
                                     {"reason", "error"},
                                     {"error", -13},
                                     {"playlist_entry_id", 1},
                                     {"cause", "Connection refused"}});
        emit_module_event("mpv", "event", JsonObject{{"event", "shutdown"}});
    });
    mpv.at_once(
        "getProperty", {"name", "format"},
        [](const std::string& name, const std::string&) -> Result<std::string> {
            if (name != "playlist") return fail("property unavailable");
            return R"([{"filename":"/films/a.mkv","id":1},{"filename":"ftp://zoe:word@films/?v=${b}&key=1","id":2},
                       {"filename":"/films/50%25 #2?.mkv","id":3},
                       {"filename":"http://films/1/The%20%232.mkv?key=1","id":4},
                       {"filename":"http://films/watch?v=b&key=1#t=9","id":5},
                       {"filename":"/films/A.Long.Title.2020.1080p.BluRay.x264-GROUP.Part2.mkv","id":6},
                       {"filename":"http://tv:80/live/zoe/word/12.ts","id":7,"title":"News"}])";
        });
    testing::internal::CaptureStderr();
    EXPECT_TRUE(run());
    EXPECT_THAT(
        testing::internal::GetCapturedStderr(),
        testing::AllOf(
            HasSubstr("ftp://films/?v=${b}&key=… is not played: it is in no known format\n"),
            HasSubstr("http://films/1/The%20%232.mkv?key=… is not played: it is in no known format\n"),
            HasSubstr("http://tv:80/…/12.ts is not played: it is in no known format\n"),
            HasSubstr("/films/a.mkv is not played: Connection refused\n")));
    // On the picture a long address would be cut off.
    const auto shown = [](const std::string& name, const std::string& cause = "it is in no known format") {
        return fmt::format(R"(show-text["{} is not played: {}",5000])", name, cause);
    };
    EXPECT_THAT(notes, ElementsAre(R"(set["border","yes"])", R"(loadfile["/films/a.mkv","replace"])",
                                   shown("ftp://films/?v=${b}&key=…"), shown("50%25 #2?.mkv"),
                                   shown("The #2.mkv"), shown("watch?v=b&key=…"),
                                   shown("A.Long.Title.2020.1080p.BluRay.\\nx264-GROUP.Part2.mkv"),
                                   shown("News"), shown("a.mkv", "Connection refused")));
}

// mpv has already put its pieces in its place when the interface hears that it began, as the second of two.
TEST_F(InterfaceTest, NamesAnHlsFilmThatHasLeftTheListAtOnce) {
    mpv.at_once("init", {"options", "observed"}, [](Json, Json) {
        emit_module_event("mpv", "event", JsonObject{{"event", "start-file"}, {"playlist_entry_id", 1}});
        emit_module_event("mpv", "event",
                          JsonObject{{"event", "end-file"},
                                     {"reason", "redirect"},
                                     {"error", 0},
                                     {"playlist_entry_id", 1},
                                     {"playlist_insert_id", 2},
                                     {"playlist_insert_num_entries", 2},
                                     {"cause", "HTTP error 403"},
                                     {"segment", "/films/0.ts"},
                                     {"source", "http://films/b.m3u8"}});
        emit_module_event("mpv", "event", JsonObject{{"event", "shutdown"}});
    });
    mpv.at_once("getProperty", {"name", "format"},
                [](const std::string& name, const std::string&) -> Result<std::string> {
                    if (name != "playlist") return fail("property unavailable");
                    return R"([{"filename":"/films/0.ts","id":2},{"filename":"/films/1.ts","id":3}])";
                });
    EXPECT_TRUE(run());
    EXPECT_THAT(notes, testing::IsSupersetOf({R"(show-text["b.m3u8 is not played: HTTP error 403",5000])",
                                              R"(playlist-remove[0])", R"(playlist-remove[1])"}));
}

// For these the desktop starts the player.
TEST_F(InterfaceTest, PlaysEachOfThePlayersFileTypesByTorrent) {
    const std::string types =
        platform::read_file(QV_SOURCE_FOLDER "/src/system/file_types/file-types.json").value();
    const Json groups = *parse_json(types).value().find("groups");
    const JsonArray extensions = groups.array().at(0).find("extensions")->array();
    ASSERT_FALSE(extensions.empty());
    JsonArray links;
    for (const Json& extension : extensions) links.push_back("magnet:" + extension.text());
    links.push_back("magnet:");  // the last one of all is the test's own sign
    mpv.at_once("init", {"options", "observed"}, [&](Json, Json) {
        emit_module_event("mpv", "open", JsonObject{{"sources", links}});
    });
    torrents.at_once("torrentAdd", {"id", "link", "prefs"}, [](int id, const std::string& link, Json) {
        const std::string extension = link.substr(link.find(':') + 1);
        if (extension.empty()) return emit_module_event("mpv", "event", JsonObject{{"event", "shutdown"}});
        const JsonObject film{
            {"path", "A film." + extension}, {"size", 1}, {"url", "http://film/" + extension}};
        emit_module_event(
            "torrents", "done",
            JsonObject{{"id", id}, {"ok", true}, {"value", JsonObject{{"files", JsonArray{film}}}}});
    });
    torrents.at_once("torrentKeep", {"kept", "playing", "index"}, [](Json, Json, Json) {});
    torrents.at_once("torrentStatus", {"id", "torrent", "index"}, [](Json, Json, Json) {});
    EXPECT_TRUE(run());
    for (const Json& extension : extensions) {
        EXPECT_THAT(notes, testing::Contains(HasSubstr("loadfile[\"http://film/" + extension.text() + "\"")));
    }
}

TEST_F(InterfaceTest, ShowsAPlainWindowWithoutMpv) {
    mpv.at_once("init", {"options", "observed"}, [](Json, Json) -> Result<> { return fail("no libmpv"); });
    on_window_ready = [](Window& window) { window.window().request_close(); };
    testing::internal::CaptureStderr();
    EXPECT_TRUE(run());
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Nothing can be played: no libmpv\n"));
    EXPECT_THAT(notes, ElementsAre(R"(show-text["Nothing can be played: no libmpv",5000])"));  // and no film
}

}  // namespace
}  // namespace qv::host
