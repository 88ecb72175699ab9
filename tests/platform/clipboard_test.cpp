#include "platform/clipboard.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <string>

#include "platform/linux/x11.h"
#include "platform/processes.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

// What another program gets when it pastes.
std::string pasted(const std::string& type) {
    const auto finished = run_program({.program = "/usr/bin/xclip",
                                       .arguments = {"-selection", "clipboard", "-out", "-target", type},
                                       .environment = {{"DISPLAY", std::getenv("DISPLAY")}}});
    return finished && finished->exit_code == 0 ? finished->output : "nothing";
}

TEST(Clipboard, OffersEachProgramTheFormThatItKnows) {
    const test::VirtualDisplay display;
    std::string large;  // more than one message can carry
    for (int i = 0; i < 1'000'000; ++i) large += static_cast<char>('a' + i % 23);
    const auto bytes = [](const std::string& text) { return Bytes(text.begin(), text.end()); };
    ASSERT_TRUE(put_on_clipboard({{"text/plain", bytes("old")}}));
    EXPECT_EQ(pasted("text/plain"), "old");
    ASSERT_TRUE(put_on_clipboard({{"image/png", bytes(large)}, {"image/bmp", bytes("small")}}));
    EXPECT_TRUE(pasted("image/png") == large);
    EXPECT_EQ(pasted("image/bmp"), "small");
    EXPECT_EQ(pasted("text/plain"), "nothing");
    EXPECT_EQ(pasted("TARGETS"), "image/png\nimage/bmp\nTARGETS\nMULTIPLE\n");
}

// A desktop's clipboard manager that copies one form and waits until the owner's window has gone.
std::string saved_by_manager(xcb_connection_t* display, xcb_window_t window) {
    using namespace x11;
    const xcb_atom_t png = ask_atom(display, "image/png");
    xcb_selection_notify_event_t answer{.response_type = XCB_SELECTION_NOTIFY};
    std::string saved;
    while (const Event event{::xcb_wait_for_event(display)}) {
        if (type_of(*event) == XCB_SELECTION_REQUEST) {
            const auto& request = as<xcb_selection_request_event_t>(*event);
            answer.requestor = request.requestor;
            answer.selection = request.selection;
            answer.target = request.target;
            answer.property = request.property;
            const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
            ::xcb_change_window_attributes(display, request.requestor, XCB_CW_EVENT_MASK, &events);
            ::xcb_convert_selection(display, window, ask_atom(display, "CLIPBOARD"), png, png,
                                    XCB_CURRENT_TIME);
        } else if (type_of(*event) == XCB_SELECTION_NOTIFY) {
            const auto bytes = read_property<char>(display, window, png);
            saved.assign(bytes.begin(), bytes.end());
            ::xcb_send_event(display, 0, answer.requestor, 0, reinterpret_cast<const char*>(&answer));
        } else if (type_of(*event) == XCB_DESTROY_NOTIFY) {
            return saved;
        }
        ::xcb_flush(display);
    }
    return "the display has gone";
}

TEST(Clipboard, IsLeftToTheDesktopAtTheEnd) {
    const test::VirtualDisplay screen;
    ASSERT_TRUE(put_on_clipboard({{"image/png", {'p', 'n', 'g'}}}));
    leave_clipboard_to_desktop(std::chrono::hours(1));  // nobody takes it
    EXPECT_EQ(pasted("image/png"), "png");

    const x11::Connection connection(::xcb_connect(nullptr, nullptr));
    xcb_connection_t* const display = connection.get();
    const xcb_screen_t* root = ::xcb_setup_roots_iterator(::xcb_get_setup(display)).data;
    const xcb_window_t window = ::xcb_generate_id(display);
    ::xcb_create_window(display, XCB_COPY_FROM_PARENT, window, root->root, 0, 0, 1, 1, 0,
                        XCB_WINDOW_CLASS_INPUT_ONLY, root->root_visual, 0, nullptr);
    ::xcb_set_selection_owner(display, window, x11::ask_atom(display, "CLIPBOARD_MANAGER"), XCB_CURRENT_TIME);
    x11::ask_atom(display, "");  // a round trip: the manager is in place
    auto saved = std::async(std::launch::async, saved_by_manager, display, window);
    leave_clipboard_to_desktop(std::chrono::hours(1));
    EXPECT_EQ(saved.get(), "png");
}

}  // namespace
}  // namespace qv::platform
