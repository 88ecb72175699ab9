#include "platform/clipboard.h"

#include <gtest/gtest.h>

#include <atomic>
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

// Those of the desktops, too, become the owner before they read a content that comes in pieces.
class ClipboardManager {
public:
    ClipboardManager() {
        const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(line_.get())).data;
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(line_.get(), 0, window_, screen->root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                          0, XCB_CW_EVENT_MASK, &events);
        xcb_set_selection_owner(line_.get(), window_, atom("CLIPBOARD_MANAGER"), 0);
        xcb_flush(line_.get());
    }

    std::string save(const std::string& type) {
        const auto request = x11::as<xcb_selection_request_event_t>(*next(XCB_SELECTION_REQUEST));
        x11::set_property(line_.get(), window_, atom("list"), atom("ATOM_PAIR"),
                          {atom("text/html"), atom("html"), atom(type), atom("content")});
        xcb_convert_selection(line_.get(), window_, atom("CLIPBOARD"), atom("MULTIPLE"), atom("list"), 0);
        next(XCB_SELECTION_NOTIFY);
        EXPECT_EQ(x11::read_property<xcb_atom_t>(line_.get(), window_, atom("list")),
                  (std::vector{atom("text/html"), xcb_atom_t{0}, atom(type), atom("content")}));
        xcb_set_selection_owner(line_.get(), window_, atom("CLIPBOARD"), 0);
        xcb_delete_property(line_.get(), window_, atom("content"));
        std::string content;
        for (std::size_t before = 1; before != content.size();) {
            before = content.size();
            while (x11::as<xcb_property_notify_event_t>(*next(XCB_PROPERTY_NOTIFY)).state !=
                   XCB_PROPERTY_DELETE) {
            }
            next(XCB_PROPERTY_NOTIFY);
            for (const char letter : x11::read_property<char>(line_.get(), window_, atom("content")))
                content += letter;
            xcb_delete_property(line_.get(), window_, atom("content"));
        }
        has_copy = true;
        xcb_selection_notify_event_t done{.response_type = XCB_SELECTION_NOTIFY,
                                          .requestor = request.requestor};
        xcb_send_event(line_.get(), 0, request.requestor, 0, reinterpret_cast<const char*>(&done));
        xcb_flush(line_.get());
        return content;
    }

    std::atomic<bool> has_copy = false;

private:
    xcb_atom_t atom(const std::string& name) const {
        const auto length = static_cast<std::uint16_t>(name.size());
        const auto cookie = xcb_intern_atom(line_.get(), 0, length, name.data());
        return x11::Reply<xcb_intern_atom_reply_t>(xcb_intern_atom_reply(line_.get(), cookie, nullptr))->atom;
    }
    x11::Event next(int type) const {
        xcb_flush(line_.get());
        x11::Event event(xcb_wait_for_event(line_.get()));
        while (x11::type_of(*event) != type) event.reset(xcb_wait_for_event(line_.get()));
        return event;
    }

    x11::Connection line_{xcb_connect(nullptr, nullptr)};
    xcb_window_t window_ = xcb_generate_id(line_.get());
};

TEST(Clipboard, IsHandedToTheDesktopsManagerWhichOutlivesTheProgram) {
    const test::VirtualDisplay display;
    ClipboardManager manager;
    const Bytes content(300'000, 'x');
    auto saved = std::async(std::launch::async, [&] { return manager.save("image/png"); });
    ASSERT_TRUE(put_on_clipboard({{"image/png", content}}));
    EXPECT_TRUE(manager.has_copy);
    EXPECT_EQ(saved.get(), ByteView(content).text());
}

}  // namespace
}  // namespace qv::platform
