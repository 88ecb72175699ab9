#include "platform/window.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <xcb/randr.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "platform/linux/work_area.h"
#include "platform/processes.h"
#include "tests/support/eventually.h"
#include "tests/support/shell.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

using namespace std::literals;

template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> owned(Reply* reply) {
    return {reply, std::free};
}

class WindowTest : public testing::Test {
protected:
    const test::TemporaryFolder home_;
    test::VirtualDisplay display_;
    std::unique_ptr<WindowSystem> windows_ = *WindowSystem::open();
    std::unique_ptr<Window> window_ = *windows_->create({.title = "Test", .size = {640, 360}});

    // Runs the loop until an event of the window is what the test waits for.
    template <class Wanted>
    void run_until(Wanted wanted) {
        window_->on_event([&](const WindowEvent& event) {
            if (wanted(event)) windows_->quit();
        });
        ASSERT_TRUE(windows_->run());
        window_->on_event({});
    }
    // The same for a state that it may be in already.
    template <class Wanted>
    void run_until_state(Wanted wanted) {
        window_->post_event(StateChanged{});
        run_until([&](const WindowEvent&) { return wanted(window_->state()); });
    }
    void show() {
        window_->show();
        run_until([&](const WindowEvent&) { return window_->state().visible; });
    }
    Started start_openbox() const {
        auto manager = start_program({.program = "/usr/bin/openbox",
                                      .arguments = {"--startup", "echo started"},
                                      .environment = {{"HOME", home_.path().native()}},
                                      .output = Stream::pipe})
                           .value();
        // What windows ask for while it starts is lost, so it says when it has.
        while (const auto line = manager.output.next_line()) {
            if (*line == "started") break;
        }
        return manager;
    }
    // The display gets another resolution.
    static void resize_display(std::uint16_t width, std::uint16_t height) {
        const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection(
            xcb_connect(nullptr, nullptr), xcb_disconnect);
        xcb_connection_t* const c = connection.get();
        const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(c)).data->root;
        const auto resources = owned(xcb_randr_get_screen_resources_current_reply(
            c, xcb_randr_get_screen_resources_current(c, root), nullptr));
        const xcb_randr_crtc_t crtc = *xcb_randr_get_screen_resources_current_crtcs(resources.get());
        const xcb_randr_output_t output = *xcb_randr_get_screen_resources_current_outputs(resources.get());
        const std::string name = std::to_string(width);
        const auto mode = owned(xcb_randr_create_mode_reply(
            c,
            xcb_randr_create_mode(c, root,
                                  {.width = width,
                                   .height = height,
                                   .htotal = width,
                                   .vtotal = height,
                                   .name_len = static_cast<std::uint16_t>(name.size())},
                                  static_cast<std::uint32_t>(name.size()), name.c_str()),
            nullptr));
        xcb_randr_add_output_mode(c, output, mode->mode);
        const auto use = [&](xcb_randr_mode_t which, std::uint32_t outputs) {
            const auto done = owned(xcb_randr_set_crtc_config_reply(
                c,
                xcb_randr_set_crtc_config(c, crtc, XCB_CURRENT_TIME, resources->config_timestamp, 0, 0, which,
                                          XCB_RANDR_ROTATION_ROTATE_0, outputs, &output),
                nullptr));
            ASSERT_TRUE(done);
            ASSERT_EQ(done->status, XCB_RANDR_SET_CONFIG_SUCCESS);
        };
        use(XCB_NONE, 0);
        xcb_randr_set_screen_size(c, root, width, height, width, height);
        use(mode->mode, 1);
    }
    // What a viewer would do with hands.
    static void by_hand(const std::string& actions) {
        ASSERT_EQ(std::system(("xdotool " + actions).c_str()), 0);
    }
};

TEST_F(WindowTest, ReportsWhereItIsAndFollowsOrdersFromAnyThread) {
    show();
    EXPECT_EQ(window_->state().client.size(), (Size{640, 360}));

    std::jthread other([&] { window_->set_client({100, 50, 800, 450}); });
    run_until([](const WindowEvent& event) { return std::holds_alternative<Resized>(event); });
    EXPECT_EQ(window_->state().client, (Rect{100, 50, 800, 450}));

    window_->set_fullscreen(true);
    run_until([](const WindowEvent& event) { return std::holds_alternative<Resized>(event); });
    EXPECT_TRUE(window_->state().fullscreen);
    EXPECT_EQ(window_->state().client, (Rect{0, 0, 1920, 1080}));
    for (const bool on : {false, true, false}) window_->set_fullscreen(on);
    run_until([changes = 0](const WindowEvent& event) mutable {
        return std::holds_alternative<Resized>(event) && ++changes == 3;
    });
    EXPECT_EQ(window_->state().client, (Rect{100, 50, 800, 450}));

    window_->hide();
    run_until([&](const WindowEvent&) { return !window_->state().visible; });
}

TEST_F(WindowTest, HandsOverKeysPointerAndWheel) {
    window_->set_client({0, 0, 640, 360});
    show();
    const std::string focus = "windowfocus --sync " + std::to_string(window_->id());
    std::vector<std::string> seen;
    const auto note = [&](const WindowEvent& event) {
        if (const auto* key = std::get_if<Key>(&event); key && key->pressed)
            seen.push_back(key->key + "/" + key->text + (key->modifiers.control ? "/control" : ""));
        if (const auto* button = std::get_if<PointerPressed>(&event))
            seen.push_back((button->pressed ? "press " : "release ") + std::to_string(button->position.x) +
                           "," + std::to_string(button->position.y));
        if (const auto* wheel = std::get_if<Wheel>(&event))
            seen.push_back("wheel " + std::to_string(wheel->y));
        return std::holds_alternative<Wheel>(event);
    };
    by_hand(focus + " key a shift+a Left space ctrl+c F11 mousemove 30 40 click 1 click 5");
    run_until(note);
    EXPECT_THAT(seen,
                testing::ElementsAre("a/a", "Shift/", "A/A", "ArrowLeft/", " / ", "Control/", "c//control",
                                     "F11/", "press 30,40", "release 30,40", "wheel 1.000000"));

    // Another layout holds from the next key on.
    seen.clear();
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    by_hand("key 29 key 21 key 26 key 21 key 41 click 5");  // an American one has "y", "=", "e" and "f" there
    run_until(note);
    EXPECT_THAT(seen, testing::ElementsAre("z/z", "Dead/", "é/é", "Dead/", "f/f", "wheel 1.000000"));

    // So does the second of two layouts, once the viewer has switched to it; here xdotool does.
    seen.clear();
    ASSERT_EQ(std::system("setxkbmap us,ru"), 0);
    by_hand("key Cyrillic_ef key a click 5");
    run_until(note);
    // The letter is typed, but counts as its Latin neighbour for shortcuts.
    EXPECT_THAT(seen, testing::ElementsAre("a/ф", "a/a", "wheel 1.000000"));

    // So does a mark that it has in the place of a letter, but not the full stop.
    seen.clear();
    ASSERT_EQ(std::system("setxkbmap gr,us"), 0);
    by_hand("key 24 key 26 key 60 click 5");
    run_until(note);
    EXPECT_THAT(seen, testing::ElementsAre("q/;", "e/ε", "./.", "wheel 1.000000"));
}

TEST_F(WindowTest, AHeldKeyIsPressedOnce) {
    window_->set_client({0, 0, 640, 360});
    show();
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> other(xcb_connect(nullptr, nullptr),
                                                                             xcb_disconnect);
    const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(other.get())).data;
    const xcb_window_t elsewhere = xcb_generate_id(other.get());
    xcb_create_window(other.get(), XCB_COPY_FROM_PARENT, elsewhere, screen->root, 700, 0, 200, 200, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
    xcb_map_window(other.get(), elsewhere);
    const auto all_done = [&] {
        owned(xcb_get_input_focus_reply(other.get(), xcb_get_input_focus(other.get()), nullptr));
    };
    all_done();
    const std::string to_other = " windowfocus --sync " + std::to_string(elsewhere);
    const std::string to_window = " windowfocus --sync " + std::to_string(window_->id());

    std::string seen;
    int repetitions = 0;
    const auto expect = [&](const std::string& actions, const std::string& expected) {
        seen.clear();
        const std::jthread hand([&] { by_hand(actions + " mousemove 30 40 click 5"); });
        run_until([&](const WindowEvent& event) {
            const auto* key = std::get_if<Key>(&event);
            if (key && key->repeated) ++repetitions;
            if (key && !key->repeated) seen += (key->pressed ? "+" : "-") + key->key;
            return std::holds_alternative<Wheel>(event);
        });
        EXPECT_EQ(seen, expected) << actions;
    };
    expect(to_window + " keydown b sleep 2 keyup b", "+b-b");
    EXPECT_GT(repetitions, 0);
    expect("key b key b", "+b-b+b-b");
    expect("keydown b sleep 1 keydown c sleep 1 keyup b sleep 0.2 keyup c", "+b+c-b-c");
    // Pressed here and released elsewhere, and the other way round.
    expect("keydown b" + to_other + " keyup b" + to_window + " key b", "+b-b+b-b");
    expect(to_other + " keydown b" + to_window + " sleep 1 keyup b key b", "-b+b-b");

    // Another program looks at the key first, and hands it on; until then the pointer waits too.
    constexpr xcb_keycode_t key_b = 56;
    xcb_grab_key(other.get(), 0, screen->root, XCB_MOD_MASK_ANY, key_b, XCB_GRAB_MODE_SYNC,
                 XCB_GRAB_MODE_SYNC);
    all_done();
    const std::jthread hands_on([&] {
        while (owned(xcb_wait_for_event(other.get()))->response_type != XCB_KEY_PRESS) {
        }
        xcb_allow_events(other.get(), XCB_ALLOW_REPLAY_KEYBOARD, XCB_CURRENT_TIME);
        xcb_flush(other.get());
    });
    expect("key b", "+b-b");
}

TEST_F(WindowTest, KnowsWhereThePointerIsAndWhatItDoes) {
    window_->set_client({100, 100, 640, 360});
    show();
    by_hand("mousemove 130 140");
    EXPECT_EQ(window_->pointer(), (Point{30, 40}));
    EXPECT_FALSE(windows_->primary_button_down());
    by_hand("mousedown 1");
    EXPECT_TRUE(windows_->primary_button_down());
    by_hand("mouseup 1 mousemove 50 50");
    EXPECT_EQ(window_->pointer(), std::nullopt);

    const auto cover = *windows_->create({.size = {200, 200}, .position = Point{100, 100}});
    cover->show();
    cover->on_event([&](const WindowEvent&) {
        if (cover->state().visible) windows_->quit();
    });
    ASSERT_TRUE(windows_->run());
    by_hand("mousemove 130 140");
    EXPECT_EQ(window_->pointer(), std::nullopt);
    EXPECT_EQ(cover->pointer(), (Point{30, 40}));

    window_->post_event(PointerMoved{{1, 2}, {}});
    run_until([](const WindowEvent& event) {
        const auto* moved = std::get_if<PointerMoved>(&event);
        return moved && moved->position == Point{1, 2};
    });
}

TEST_F(WindowTest, TakesTheTimeOfADoubleClickFromTheDesktop) {
    EXPECT_EQ(windows_->double_click_time(), 400ms);
    // What a settings program does: it owns a name and keeps the settings in a property of its window.
    // A text, a colour and a number, each behind its name.
    const std::string_view settings =
        "\0\0\0\0\1\0\0\0\3\0\0\0"
        "\1\0\5\0theme\0\0\0\0\0\0\0\2\0\0\0ab\0\0"
        "\2\0\1\0c\0\0\0\0\0\0\0rrggbbaa"
        "\0\0\23\0Net/DoubleClickTime\0\0\0\0\0\372\0\0\0"sv;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> desktop(xcb_connect(nullptr, nullptr),
                                                                               &xcb_disconnect);
    const auto atom = [&](std::string_view name) {
        const auto cookie =
            xcb_intern_atom(desktop.get(), 0, static_cast<std::uint16_t>(name.size()), name.data());
        const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> reply(
            xcb_intern_atom_reply(desktop.get(), cookie, nullptr), &std::free);
        return reply->atom;
    };
    const xcb_window_t owner = xcb_generate_id(desktop.get());
    const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(desktop.get())).data;
    xcb_create_window(desktop.get(), XCB_COPY_FROM_PARENT, owner, screen->root, 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    const xcb_atom_t property = atom("_XSETTINGS_SETTINGS");
    xcb_change_property(desktop.get(), XCB_PROP_MODE_REPLACE, owner, property, property, 8,
                        static_cast<std::uint32_t>(settings.size()), settings.data());
    xcb_set_selection_owner(desktop.get(), owner, atom("_XSETTINGS_S0"), XCB_CURRENT_TIME);
    atom("done");  // answered after everything before it
    EXPECT_EQ(windows_->double_click_time(), 250ms);
}

TEST_F(WindowTest, LetsAWindowManagerDoItsPart) {
    const Started manager = start_openbox();
    window_->set_client({100, 100, 640, 360});
    show();
    run_until_state([](const WindowState& now) { return now.frame.y < now.client.y; });
    const Rect before = window_->state().client;

    window_->set_fullscreen(true);
    run_until_state([](const WindowState& now) {
        return now.fullscreen && now.client == Rect{0, 0, 1920, 1080};
    });
    window_->set_fullscreen(false);
    run_until_state([&](const WindowState& now) { return !now.fullscreen && now.client == before; });
    window_->minimise();
    run_until_state([](const WindowState& now) { return now.minimised; });
    by_hand("sleep 0.3");  // the window goes a moment later
    run_until_state([](const WindowState&) { return true; });
    window_->set_fullscreen(true);  // holds once the viewer sees the window again
    by_hand("windowactivate " + std::to_string(window_->id()));
    run_until_state([](const WindowState& now) {
        return !now.minimised && now.client == Rect{0, 0, 1920, 1080};
    });
    window_->set_fullscreen(false);
    run_until_state([&](const WindowState& now) { return !now.fullscreen && now.client == before; });
    window_->minimise();
    run_until_state([](const WindowState& now) { return now.minimised; });
    window_->raise();
    run_until_state([](const WindowState& now) { return !now.minimised; });

    // The viewer presses inside the window, and from there on pulls at its lower right corner.
    const std::string corner = std::to_string(before.right() - 5) + " " + std::to_string(before.bottom() - 5);
    by_hand("mousemove " + corner);
    // The desktop reports that the window is back before it really is.
    for (const Deadline deadline = 10s; !window_->pointer();) {
        ASSERT_FALSE(deadline.passed());
        std::this_thread::sleep_for(5ms);
    }
    by_hand("mousedown 1");
    run_until([](const WindowEvent& event) { return std::holds_alternative<PointerPressed>(event); });
    window_->start_drag(Edge::bottom_right);
    std::jthread hand([] { by_hand("sleep 0.2 mousemove_relative 60 40 sleep 0.2 mouseup 1"); });
    run_until_state([&](const WindowState& now) {
        return now.client.size() == Size{before.width + 60, before.height + 40};
    });
    EXPECT_EQ(window_->state().client.origin(), before.origin());
}

TEST_F(WindowTest, ComesToTheWorkspaceWhereTheViewerIsWhenItIsRaised) {
    const Started manager = start_openbox();
    show();
    run_until_state([](const WindowState& now) { return now.frame.y < now.client.y; });
    by_hand("set_desktop 1");
    ASSERT_TRUE(test::eventually([] { return test::shell("xdotool get_desktop") == "1\n"; }));
    window_->raise();
    const auto is_there = [&] {
        run_until_state([](const WindowState&) { return true; });
        return test::shell("xdotool get_desktop_for_window " + std::to_string(window_->id())) == "1\n" &&
               test::shell("xdotool get_desktop") == "1\n";
    };
    EXPECT_TRUE(test::eventually(is_there));
}

TEST_F(WindowTest, IsNotDraggedOnceTheButtonIsReleased) {
    const Started manager = start_openbox();
    show();
    run_until_state([](const WindowState& now) { return now.frame.y < now.client.y; });
    const auto run_until_button = [&](bool pressed) {
        run_until([&](const WindowEvent& event) {
            const auto* button = std::get_if<PointerPressed>(&event);
            return button && button->pressed == pressed;
        });
    };
    by_hand("mousemove --window " + std::to_string(window_->id()) + " 300 300 mousedown 1");
    run_until_button(true);
    // The desktop is busy, and takes the pointer only after the release.
    const auto desktop = static_cast<pid_t>(manager.process.id());
    ASSERT_EQ(::kill(desktop, SIGSTOP), 0);
    window_->start_drag(Edge::none);
    by_hand("mouseup 1");
    run_until_button(false);
    window_->start_drag(Edge::none);
    ASSERT_EQ(::kill(desktop, SIGCONT), 0);
    window_->set_maximised(true);
    run_until_state([](const WindowState& now) { return now.maximised; });

    std::vector<bool> heard;
    by_hand("mousemove 350 350 click 1 click 5");
    run_until([&](const WindowEvent& event) {
        if (const auto* button = std::get_if<PointerPressed>(&event)) heard.push_back(button->pressed);
        return std::holds_alternative<Wheel>(event);
    });
    EXPECT_THAT(heard, testing::ElementsAre(true, false));
}

TEST_F(WindowTest, IsAfterFullscreenAsLargeAsTheViewerHadMadeIt) {
    const Started manager = start_openbox();
    show();
    const Rect display{0, 0, 1920, 1080};
    window_->set_client(display);
    run_until_state([&](const WindowState& now) { return now.client == display; });
    window_->set_fullscreen(true);
    run_until_state([](const WindowState& now) { return now.fullscreen; });
    window_->set_fullscreen(false);
    run_until_state([](const WindowState& now) { return !now.fullscreen; });

    const Deadline settled = 600ms;
    windows_->post_at(Clock::now() + 600ms, [&] { window_->post_event(StateChanged{}); });
    run_until([&](const WindowEvent&) { return settled.passed(); });
    EXPECT_EQ(window_->state().client.size(), display.size());
}

TEST_F(WindowTest, ComesBackFromFullscreenWhenItsDisplayOrTheManagerIsGone) {
    const Started manager = start_openbox();
    show();
    window_->set_client({1200, 600, 640, 360});
    run_until_state([](const WindowState& now) { return now.client == Rect{1200, 600, 640, 360}; });

    window_->set_fullscreen(true);
    run_until_state([](const WindowState& now) { return now.client == Rect{0, 0, 1920, 1080}; });
    resize_display(800, 600);
    run_until_state([](const WindowState& now) { return now.client == Rect{0, 0, 800, 600}; });
    window_->set_fullscreen(false);
    run_until_state([](const WindowState& now) {
        return !now.fullscreen && now.client.size() == Size{640, 360} && now.frame.right() <= 800 &&
               now.frame.bottom() <= 600;
    });

    window_->set_fullscreen(true);
    run_until_state([](const WindowState& now) { return now.client == Rect{0, 0, 800, 600}; });
    manager.process.kill();
    manager.process.wait();
    resize_display(1000, 700);
    run_until_state([](const WindowState& now) { return now.client == Rect{0, 0, 1000, 700}; });
    window_->set_fullscreen(false);
    run_until_state([](const WindowState& now) { return now.client.size() == Size{640, 360}; });

    // The next manager takes the window over as it is.
    window_->set_fullscreen(true);
    run_until_state([](const WindowState& now) { return now.client == Rect{0, 0, 1000, 700}; });
    const Started next = start_openbox();
    window_->set_fullscreen(false);
    run_until_state([](const WindowState& now) {
        return !now.fullscreen && now.frame.y < now.client.y && now.client.size() == Size{640, 360};
    });
}

// As mutter leaves it when it takes the title bar away.
TEST_F(WindowTest, HasNoBordersWithoutAFrameWhateverItsPropertySays) {
    show();
    const std::string id = std::to_string(window_->id());
    ASSERT_EQ(
        std::system(("xprop -f _NET_FRAME_EXTENTS 32c -set _NET_FRAME_EXTENTS 0,0,37,0 -id " + id).c_str()),
        0);
    by_hand("windowmove " + id + " 200 100");
    run_until([](const WindowEvent& event) { return std::holds_alternative<Moved>(event); });
    EXPECT_EQ(window_->state().frame, (Rect{200, 100, 640, 360}));
}

TEST_F(WindowTest, RunsWorkOfOtherThreadsOnTheLoop) {
    std::jthread other([&] {
        EXPECT_TRUE(*windows_->call([&] { return windows_->on_loop_thread(); }));
        EXPECT_EQ(windows_->call([]() -> Result<int> { return fail("no"); }).error().message(), "no");
        window_->request_close();
    });
    run_until([](const WindowEvent& event) { return std::holds_alternative<CloseRequested>(event); });

    // What the loop never reaches is given back unrun.
    auto held = std::make_shared<int>();
    const std::weak_ptr<int> alive = held;
    windows_->post([held = std::move(held)] { FAIL(); });
    window_.reset();
    windows_.reset();
    EXPECT_TRUE(alive.expired());
}

TEST_F(WindowTest, ManyWindowsComeAndGo) {
    for (int i = 0; i < 50; ++i) {
        auto window = *windows_->create({.title = std::to_string(i)});
        window->show();
        window->set_title("again");
    }
    show();  // the loop still answers, also to events of windows that are gone
}

TEST_F(WindowTest, OutlivesATitleOfAnyLength) {
    window_->set_title(std::string(20'000'000, 'x'));
    show();
}

TEST_F(WindowTest, AsksToCloseWhenAnotherProgramTookItAway) {
    show();
    by_hand("windowclose " + std::to_string(window_->id()));
    run_until([](const WindowEvent& event) { return std::holds_alternative<CloseRequested>(event); });
}

TEST_F(WindowTest, SaysInOneSentenceThatThereIsNoDisplay) {
    window_->on_event([&](const WindowEvent&) { display_.stop(); });
    window_->show();
    EXPECT_EQ(windows_->run().error().kind(), ErrorKind::closed);
    EXPECT_EQ(WindowSystem::open().error().message(),
              "there is no display to open a window on (DISPLAY is not set)");
    setenv("DISPLAY", ":9999", 1);
    EXPECT_EQ(WindowSystem::open().error().message(), "the display :9999 does not answer");
}

TEST_F(WindowTest, ListsDisplays) {
    Displays& displays = windows_->displays();
    ASSERT_EQ(displays.list().size(), 1U);
    EXPECT_EQ(displays.list()[0].bounds, (Rect{0, 0, 1920, 1080}));

    int changes = 0;
    displays.on_change([&] { ++changes; });
    const Display left{.name = "left", .bounds = {0, 0, 1000, 1000}};
    const Display right{
        .name = "right", .bounds = {1000, 0, 1000, 1000}, .colour = {.known = true, .hdr = true}};
    displays.replace({left, right});
    displays.update({left});  // the system's own list no longer counts
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(displays.nearest({900, 0, 300, 300})->name, "right");
    EXPECT_EQ(displays.nearest({700, 0, 500, 300})->name, "left");
    EXPECT_EQ(displays.nearest({5000, 5000, 10, 10})->name, "right");
}

TEST_F(WindowTest, APanelTakesRoomOnItsOwnDisplayAlone) {
    const x11::Connection connection(xcb_connect(nullptr, nullptr));
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection.get())).data->root;
    const x11::Atoms atoms(connection.get());
    const auto set = [&](xcb_window_t window, xcb_atom_t property, const std::vector<std::uint32_t>& values) {
        x11::set_property(connection.get(), window, property, XCB_ATOM_CARDINAL, values);
    };
    // A laptop with a panel at its bottom, and a monitor at its right with one at its left edge.
    std::vector<Display> displays{{.bounds = {0, 0, 1366, 768}}, {.bounds = {1366, 0, 1920, 1080}}};
    set(root, atoms.net_workarea, {0, 0, 3286, 738});
    set(window_->id(), atoms.net_wm_strut_partial, {0, 0, 0, 1080 - 738, 0, 0, 0, 0, 0, 0, 0, 1365});
    const auto other = *windows_->create({});
    set(other->id(), atoms.net_wm_strut_partial, {1366 + 50, 0, 0, 0, 0, 1079, 0, 0, 0, 0, 0, 0});
    set(root, atoms.net_client_list, {window_->id(), other->id()});
    x11::find_work_areas(connection.get(), root, atoms, displays);
    EXPECT_EQ(displays[0].work_area, (Rect{0, 0, 1366, 738}));
    EXPECT_EQ(displays[1].work_area, (Rect{1416, 0, 1870, 1080}));

    set(root, atoms.net_client_list, {});  // a desktop's own panels are no windows
    x11::find_work_areas(connection.get(), root, atoms, displays);
    EXPECT_EQ(displays[1].work_area, (Rect{1366, 0, 1920, 738}));
}

}  // namespace
}  // namespace qv::platform
