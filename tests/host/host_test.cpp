#include "host/host.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <future>
#include <stdexcept>
#include <thread>

#include <fmt/format.h>

#include "host/event_sink.h"
#include "host/storage.h"
#include "host/window.h"
#include "platform/composition.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// Runs whole hosts on a display of their own. Their scripts report through the module "test".
class HostTest : public testing::Test {
protected:
    // As the program has it: a thread of the graphics library may outlast the window, and then the display.
    HostTest() { std::signal(SIGPIPE, SIG_IGN); }

    host::Setup setup(const std::string& script, const char* name = "interface.js") {
        const auto package = folder / name;
        EXPECT_TRUE(platform::replace_file(package, script, {.durable = false}));
        Module test("test");
        test.at_once("say", {"value"}, [this](Json value) { said.push_back(write_json(value)); });
        test.at_once("reached", {}, [this] { reached.set_value(); });
        test.event("go");
        host::Setup setup;
        setup.package = package;
        setup.data_folder = folder.path();
        setup.modules.push_back(std::move(test));
        return setup;
    }

    test::VirtualDisplay display;
    test::TemporaryFolder folder;
    std::vector<std::string> said;
    std::promise<void> reached;  // by a script that calls `reached`
};

bool clean(const Result<End>& end) {
    EXPECT_TRUE(end) << end.error().message();
    return end && std::get<Closed>(*end).clean;
}

TEST_F(HostTest, RunsAnInterfaceFromItsFirstLineToItsLast) {
    host::Setup first = setup(R"(
        const test = native("test");
        test.say(localStorage.getItem("visits"));
        localStorage.setItem("visits", Number(localStorage.getItem("visits")) + 1);
        localStorage.setItem("gone", "x");
        localStorage.removeItem("gone");
        test.say(ui.size());
        ui.on("close", () => { test.say("closing"); localStorage.setItem("last", "words"); });
        ui.close();
    )");
    first.on_window_ready = [&](Window& window) {
        said.push_back("ready " + std::to_string(window.window().id() > 0));
    };
    first.on_display_change = [&](std::uint64_t, const DisplayInfo& info) {
        said.push_back("display " + std::to_string(info.refresh.value_or(0) > 0));
    };
    host::Setup second = first;
    EXPECT_TRUE(clean(run(std::move(first))));
    EXPECT_THAT(said, ElementsAre("display 1", "ready 1", "null", R"({"width":1280,"height":720,"scale":1})",
                                  R"("closing")"));
    said.clear();
    EXPECT_TRUE(clean(run(std::move(second))));
    EXPECT_EQ(said[2], R"("1")");
    EXPECT_THAT(*platform::read_file(folder / storage_file_name),
                HasSubstr(R"("entries":[["visits","2"],["last","words"]])"));
}

TEST_F(HostTest, OpensAWindowThatFitsBesideAPanelOnASmallScreen) {
    const test::VirtualDisplay small("1366x768x24");
    const auto panel = platform::run_program(
        {.program = "/usr/bin/xprop",
         .arguments = {"-root", "-f", "_NET_WORKAREA", "32c", "-set", "_NET_WORKAREA", "0,0,1366,738"}});
    ASSERT_TRUE(panel && panel->exit_code == 0);
    EXPECT_TRUE(clean(run(setup(R"(native("test").say(ui.size()); ui.close();)"))));
    EXPECT_THAT(said, ElementsAre(R"({"width":1227,"height":690,"scale":1})"));
}

TEST_F(HostTest, OpensAWindowAsLargeAsTheDesktopScalesIt) {
    const test::VirtualDisplay large("3840x2160x24");
    const auto scaled = platform::run_program(
        {.program = "/usr/bin/xprop",
         .arguments = {"-root", "-f", "RESOURCE_MANAGER", "8s", "-set", "RESOURCE_MANAGER", "Xft.dpi: 192"}});
    ASSERT_TRUE(scaled && scaled->exit_code == 0);
    EXPECT_TRUE(clean(run(setup(R"(native("test").say(ui.size()); ui.close();)"))));
    EXPECT_THAT(said, ElementsAre(R"({"width":2560,"height":1440,"scale":2})"));
}

// A command may forget what it handed over only when the disk has what the script made of it.
TEST_F(HostTest, ReportsWhenTheStorageOfThisTurnIsSaved) {
    host::Setup whole = setup(R"(
        const test = native("test");
        test.on("go", () => ui.close());
        localStorage.setItem("kept", test.take());
        await null;
        localStorage.setItem("kept too", "later in the same turn");
    )");
    std::string on_disk;
    whole.modules.back().at_once("take", {}, [&] {
        when_storage_is_saved([&] {
            on_disk = platform::read_file(folder / storage_file_name).value_or("");
            emit_module_event("test", "go", {});
        });
        return "taken";
    });
    EXPECT_TRUE(clean(run(std::move(whole))));
    EXPECT_THAT(on_disk, HasSubstr(R"(["kept","taken"],["kept too",)"));
}

TEST_F(HostTest, SaysInOneSentenceWhyNothingStarts) {
    host::Setup missing = setup("");
    missing.package = folder / "missing.js";
    EXPECT_THAT(run(missing).error().message(), HasSubstr("missing.js: No such file or directory"));
    EXPECT_THAT(run(setup("let a = 1;\nb();")).error().message(),
                HasSubstr("interface.js:2: ReferenceError: Can't find variable: b"));
    EXPECT_THAT(run(setup("throw Object.create(null)")).error().message(), HasSubstr("cannot be shown"));
    EXPECT_THAT(run(setup("\xff\xfe")).error().message(), HasSubstr("interface.js:1: SyntaxError"));
    host::Setup twice = setup("");
    twice.modules.push_back(Module("ui"));
    EXPECT_THAT(run(twice).error().message(), HasSubstr("two modules are named `ui`"));
    display.stop();
    EXPECT_THAT(run(setup("")).error().message(), HasSubstr("display"));
}

// What the viewer does reaches the script, and what the script wants happens to the window.
TEST_F(HostTest, ScriptAndViewerShareTheWindow) {
    host::Setup whole = setup(R"(
        const test = native("test");
        const next = (event) => new Promise((done) => { const off = ui.on(event, (e) => { off(); done(e); }); });
        await new Promise((done) => test.on("go", done));
        test.say((await next("key")).key);
        const { type, x, y } = await next("pointer");
        test.say([type, x, y]);
        const { down, x: at } = await next("wheel");
        test.say([down, at]);
        const resized = next("resize");
        await ui.fullscreen(true);
        test.say(await resized);
        await ui.fullscreen(false);
        for (const [element, width] of [["vidoe", 1], ["video", -1]]) {
            try { ui.place(element, { x: 0, y: 0, width, height: 1 }); } catch (error) { test.say(error.message); }
        }
        ui.place("overlay", { x: 1, y: 2.5, width: 30, height: 40 });
        ui.place("video", null);
        ui.close();
    )");
    std::jthread viewer;
    Window* window = nullptr;
    whole.on_window_ready = [&](Window& ready) {
        window = &ready;
        ready.window().set_client({0, 0, 640, 360});
        viewer = std::jthread([&ready] {
            EXPECT_TRUE(test::eventually([&] { return ready.window().state().visible; }));
            emit_module_event("test", "go", nullptr);
            const std::string id = std::to_string(ready.window().id());
            EXPECT_EQ(
                std::system(("xdotool windowfocus --sync " + id + " key a mousemove 30 40 click 5").c_str()),
                0);
        });
    };
    EXPECT_TRUE(clean(run(std::move(whole))));
    EXPECT_THAT(
        said,
        ElementsAre(R"("a")", R"(["move",30,40])", "[1,30]", R"({"width":1920,"height":1080,"scale":1})",
                    R"("there is no element \"vidoe\"")", R"("the place is out of all bounds")"));
    EXPECT_EQ(window->place_of("overlay"), (Place{1, 2.5, 30, 40}));
    EXPECT_EQ(window->place_of("video"), std::nullopt);
    // Nobody waits for a window's thread that has ended.
    auto answer = std::async(std::launch::async, [&] { return window->system().call([] { return 1; }); });
    const Result<int> late = answer.get();
    ASSERT_FALSE(late);
    EXPECT_EQ(late.error().kind(), ErrorKind::closed);
}

// Shows a colour where the script has put the element, and notes what it hears.
class ColourLayer : public Layer {
public:
    struct Notes {
        std::vector<std::string> steps;
        std::promise<void> shown;
    };
    explicit ColourLayer(Notes& notes) : notes_(notes) {}

    void attach(const LayerSite& site) override {
        notes_.steps.push_back("attach");
        picture_ = site.composition->create_visual();
        site.parent->add(picture_);
    }
    void place(const std::optional<Place>& place, double scale) override {
        notes_.steps.push_back(place ? fmt::format("{} at {}", place->width, scale) : "hidden");
        if (!place) return;
        picture_->set_offset(place->x, place->y);
        picture_->set_content(platform::SolidColour{{0, 1, 0}, {static_cast<int>(place->width), 10}});
    }
    void frame(const platform::ShownFrame&) override {
        if (!std::exchange(told_, true)) notes_.shown.set_value();
    }

private:
    Notes& notes_;
    std::shared_ptr<platform::Visual> picture_;
    bool told_ = false;
};

TEST_F(HostTest, LayersFollowTheirElement) {
    host::Setup whole = setup(R"(
        ui.place("video", null);
        ui.place("video", { x: 20, y: 5, width: 10, height: 10 });
        native("test").reached();
        await new Promise((done) => native("test").on("go", done));
        ui.place("video", null);
        ui.close();
    )");
    ColourLayer::Notes notes;
    std::jthread looker;
    whole.on_window_ready = [&](Window& window) {
        window.provide_layer("video", []() -> std::unique_ptr<Layer> { throw std::logic_error("replaced"); });
        window.provide_layer("video", [&] { return std::make_unique<ColourLayer>(notes); });
        looker = std::jthread([&] {
            notes.shown.get_future().wait();
            reached.get_future().wait();
            const auto picture = window.composition()->read_picture();
            const auto green = [&](std::size_t x, std::size_t y) {
                return std::to_integer<int>(picture->pixels[(y * 1280 + x) * 4 + 1]);
            };
            said = {std::to_string(green(19, 5)), std::to_string(green(20, 5)), std::to_string(green(29, 14)),
                    std::to_string(green(29, 15))};
            emit_module_event("test", "go", nullptr);
        });
    };
    EXPECT_TRUE(clean(run(std::move(whole))));
    EXPECT_THAT(notes.steps, ElementsAre("attach", "10 at 1", "hidden"));
    EXPECT_THAT(said, ElementsAre("0", "255", "255", "0"));
}

TEST_F(HostTest, AsksCommandsThatWaitToStopAtTheClose) {
    host::Setup whole = setup(R"(native("test").on("go", ui.close); native("test").wait();)");
    whole.modules.back().by_promise("wait", {}, [] {
        const std::stop_token closing = closing_token();
        emit_module_event("test", "go", {});
        EXPECT_TRUE(test::eventually([&] { return closing.stop_requested(); }));
    });
    EXPECT_TRUE(clean(run(std::move(whole))));
}

// A script that never ends costs the exit a moment and its clean mark, no more.
TEST_F(HostTest, LeavesAHangingScriptBehind) {
    std::promise<void> release;
    std::promise<std::filesystem::path> script_thread;
    host::Setup hanging = setup("native('hang').hang()");
    hanging.close_timeout = 50ms;
    Module module("hang");
    module.at_once("hang", {}, [&script_thread, released = release.get_future().share()] {
        script_thread.set_value(std::filesystem::canonical("/proc/thread-self"));
        released.wait();
    });
    hanging.modules.push_back(std::move(module));
    hanging.on_window_ready = [](Window& window) { window.window().request_close(); };
    EXPECT_FALSE(clean(run(std::move(hanging))));
    release.set_value();
    // The leak check at the exit must not meet an engine that is half taken down.
    auto thread = script_thread.get_future();
    ASSERT_EQ(thread.wait_for(30s), std::future_status::ready);
    EXPECT_TRUE(test::eventually([folder = thread.get()] { return !platform::path_exists(folder); }));
}

TEST_F(HostTest, ALaterLaunchGoesToTheRunningInstance) {
    host::Setup first = setup(R"(
        native("test").on("go", (files) => { native("test").say(files); setTimeout(ui.close, 1000); });
        for (const begin = Date.now(); Date.now() < begin + 2500;);  // as if mpv did not answer
    )");
    first.single_instance = true;
    first.on_later_launch = [](std::vector<std::string> arguments) {
        // The later one gives up after 4 s, but not on a player that has its arguments.
        std::this_thread::sleep_for(5100ms);
        emit_module_event("test", "go", to_json(arguments));
        return 7;
    };
    host::Setup second = first;
    second.arguments = {"/films/é.mkv", "magnet:?xt=1"};
    std::future<Result<End>> later;
    first.on_window_ready = [&](Window&) {
        later = std::async(std::launch::async, [&] { return run(second); });
    };
    EXPECT_TRUE(clean(run(std::move(first))));
    const Result<End> end = later.get();
    ASSERT_TRUE(end) << end.error().message();
    EXPECT_EQ(std::get<HandedOver>(*end).exit_code, 7);
    EXPECT_THAT(said, ElementsAre(R"(["/films/é.mkv","magnet:?xt=1"])"));
}

// The viewer waits for a window. One that stalled must not open the film as well when it wakes.
TEST_F(HostTest, ALaunchGivesUpOnAnInstanceThatDoesNotAnswer) {
    host::Setup first = setup("native('test').on('go', native('test').say)");
    first.single_instance = true;
    first.on_later_launch = [](const std::vector<std::string>&) {
        emit_module_event("test", "go", "opened");
        return 0;
    };
    const host::Setup second = first;
    first.on_window_ready = [&](Window& window) {  // until it returns, no launch is answered
        const auto end = std::async(std::launch::async, [&] { return run(second); }).get();
        EXPECT_TRUE(end && std::holds_alternative<Unanswered>(*end));
        window.system().post_at(platform::Clock::now() + 300ms, [&] { window.window().request_close(); });
    };
    EXPECT_TRUE(clean(run(std::move(first))));
    EXPECT_THAT(said, testing::IsEmpty());
}

TEST_F(HostTest, ALaunchGivesUpOnAScriptThatHangs) {
    host::Setup first = setup(R"(
        native("test").on("go", native("test").say);
        native("test").hang();
        setTimeout(ui.close, 300);
    )");
    first.single_instance = true;
    first.on_later_launch = [](const std::vector<std::string>&) {
        emit_module_event("test", "go", "opened");
        return 0;
    };
    const host::Setup second = first;
    first.modules.back().at_once("hang", {}, [&] {
        const auto end = std::async(std::launch::async, [&] { return run(second); }).get();
        EXPECT_TRUE(end && std::holds_alternative<Unanswered>(*end));
    });
    EXPECT_TRUE(clean(run(std::move(first))));
    EXPECT_THAT(said, testing::IsEmpty());
}

// What nobody has seen there is not lost: the launch runs an interface of its own.
TEST_F(HostTest, ALaunchThatComesAsThePlayerEndsRunsByItself) {
    host::Setup first = setup("native('test').on('go', () => setTimeout(ui.close, 50))");
    host::Setup second = setup("native('test').say('second'); ui.close();", "second.js");
    first.single_instance = second.single_instance = true;
    std::future<Result<End>> later;
    first.on_window_ready = [&](Window&) {
        later = std::async(std::launch::async, [&] { return run(std::move(second)); });
    };
    first.on_later_launch = [](const std::vector<std::string>&) {
        emit_module_event("test", "go", {});
        return 0;
    };
    EXPECT_TRUE(clean(run(std::move(first))));
    EXPECT_TRUE(clean(later.get()));
    EXPECT_THAT(said, ElementsAre(R"("second")"));
}

}  // namespace
}  // namespace qv::host
