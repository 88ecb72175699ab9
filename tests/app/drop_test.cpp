// Dragging a film from another program onto the player, after the protocol XDND.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <xcb/xcb.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <thread>

#include "platform/linux/x11.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/screen.h"

namespace qv::app {
namespace {

namespace x11 = platform::x11;

class FileManager {
public:
    FileManager() {
        const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(line_.get())).data;
        xcb_create_window(line_.get(), 0, window_, screen->root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                          0, 0, nullptr);
        xcb_set_selection_owner(line_.get(), window_, atom("XdndSelection"), 0);
    }

    // Whether the window takes it. A long text does not travel in one message.
    enum class Travels { whole, in_pieces };
    bool drag(const std::string& addresses, xcb_window_t target, Travels how = Travels::whole,
              std::string_view type = "text/uri-list") {
        constexpr std::uint32_t version = 5U << 24U;
        send(target, "XdndEnter", {window_, version, atom(type), 0, 0});
        send(target, "XdndPosition", {window_, 0, 100U << 16U | 100U, 0, atom("XdndActionCopy")});
        if ((answer("XdndStatus")[1] & 1U) == 0) return false;
        send(target, "XdndDrop", {window_, 0, 0, 0, 0});

        const auto request = x11::as<xcb_selection_request_event_t>(*next(XCB_SELECTION_REQUEST));
        const std::uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
        if (how == Travels::whole) {
            x11::set_property(line_.get(), target, request.property, request.target, addresses);
        } else {
            xcb_change_window_attributes(line_.get(), target, XCB_CW_EVENT_MASK, &changes);
            x11::set_property(line_.get(), target, request.property, atom("INCR"), {1});
        }
        const xcb_selection_notify_event_t notice{.response_type = XCB_SELECTION_NOTIFY,
                                                  .requestor = target,
                                                  .selection = request.selection,
                                                  .target = request.target,
                                                  .property = request.property};
        xcb_send_event(line_.get(), 0, target, 0, reinterpret_cast<const char*>(&notice));
        if (how == Travels::in_pieces) send_in_pieces(addresses, request);
        return (answer("XdndFinished")[1] & 1U) != 0;
    }

private:
    using Data = std::array<std::uint32_t, 5>;

    xcb_atom_t atom(std::string_view name) const {
        const auto size = static_cast<std::uint16_t>(name.size());
        const auto cookie = xcb_intern_atom(line_.get(), 0, size, name.data());
        return x11::Reply<xcb_intern_atom_reply_t>(xcb_intern_atom_reply(line_.get(), cookie, nullptr))->atom;
    }
    void send(xcb_window_t target, std::string_view type, const Data& data) const {
        xcb_client_message_event_t message{
            .response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = target, .type = atom(type)};
        std::ranges::copy(data, message.data.data32);
        xcb_send_event(line_.get(), 0, target, 0, reinterpret_cast<const char*>(&message));
    }
    // Each follows when the window has deleted the last. An empty one is the end.
    void send_in_pieces(std::string_view text, const xcb_selection_request_event_t& request) const {
        for (bool ends = false; !ends;) {
            const auto change = x11::as<xcb_property_notify_event_t>(*next(XCB_PROPERTY_NOTIFY));
            if (change.atom != request.property || change.state != XCB_PROPERTY_DELETE) continue;
            const std::string_view piece = text.substr(0, 50);
            x11::set_property(line_.get(), request.requestor, request.property, request.target, piece);
            text.remove_prefix(piece.size());
            ends = piece.empty();
        }
    }
    x11::Event next(int type) const {
        xcb_flush(line_.get());
        x11::Event event(xcb_wait_for_event(line_.get()));
        while (x11::type_of(*event) != type) event.reset(xcb_wait_for_event(line_.get()));
        return event;
    }
    Data answer(std::string_view type) const {
        for (;;) {
            const auto message = x11::as<xcb_client_message_event_t>(*next(XCB_CLIENT_MESSAGE));
            if (message.type == atom(type)) return std::to_array(message.data.data32);
        }
    }

    x11::Connection line_{xcb_connect(nullptr, nullptr)};
    xcb_window_t window_ = xcb_generate_id(line_.get());
};

using Drop = test::Playback;

TEST_F(Drop, PlaysTheFilmsThatAreDraggedOntoTheWindow) {
    test::make_film(player.folder / "Noël 100%.mkv", "2");
    test::MpvRemote mpv = start({});

    FileManager files;
    const std::string dragged = "file://" + player.folder.native() + "/No%C3%ABl%20100%25.mkv\r\n";
    const xcb_window_t window = test::Screen().wait_for_window();
    EXPECT_TRUE(files.drag(dragged, window));
    ASSERT_TRUE(test::eventually([&] { return mpv.property("playlist-count") == Json(1); }));
    EXPECT_EQ(mpv.property("playlist/0/filename"), Json((player.folder / "Noël 100%.mkv").native()));

    const std::filesystem::path subtitles = player.folder / "words.SRT";
    player.write("words.SRT", "1\n00:00:00,000 --> 00:00:09,000\nThe film goes on.\n");
    ASSERT_TRUE(test::eventually([&] {
        return mpv.command({"expand-text", "${?time-pos:plays}"}) == Json("plays");
    }));
    EXPECT_TRUE(files.drag("file://" + subtitles.native() + "\r\n", window));
    EXPECT_TRUE(test::eventually([&] {
        return mpv.command({"expand-text", "${filename} ${current-tracks/sub/external-filename}"}) ==
               Json("Noël 100%.mkv " + subtitles.native());
    }));

    const std::string slow = player.folder / "slow.srt";  // as on a disk that has to wake up
    ASSERT_EQ(::mkfifo(slow.c_str(), 0600), 0);
    EXPECT_TRUE(files.drag("file://" + slow + "\r\n", window));
    ASSERT_TRUE(test::eventually([&] { return player.text_of("errors").contains("slow.srt is not shown"); }));
    EXPECT_TRUE(player.text_of("errors").contains("slow.srt is not shown yet: "));
    player.write("slow.srt", player.text_of("words.SRT"));
    EXPECT_TRUE(test::eventually([&] {
        return mpv.command({"expand-text", "${current-tracks/sub/external-filename}"}) == Json(slow);
    }));

    EXPECT_TRUE(files.drag(dragged + dragged + dragged, window, FileManager::Travels::in_pieces));
    EXPECT_TRUE(test::eventually([&] { return mpv.property("playlist-count") == Json(3); }));

    // Text that was selected somewhere.
    const auto drag_text = [&](const std::string& text) {
        return files.drag(text, window, FileManager::Travels::whole, "text/plain");
    };
    EXPECT_FALSE(drag_text("See http://films.test/"));
    EXPECT_TRUE(drag_text("http://127.0.0.1:1/film.mkv"));
    EXPECT_TRUE(test::eventually(
        [&] { return mpv.property("playlist/0/filename") == Json("http://127.0.0.1:1/film.mkv"); }));
    const std::string film = player.folder.native() + "/Noël 100%.mkv";
    EXPECT_TRUE(drag_text(" " + film + "\n"));
    EXPECT_TRUE(test::eventually([&] { return mpv.property("playlist/0/filename") == Json(film); }));
}

TEST_F(Drop, OwnInterfaceKeepsThePlaceInAFilmThatMadeRoomForWhatCannotBePlayed) {
    test::make_film(player.folder / "long.mkv", "120");
    player.write("subtitles/words.srt", "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    player.write("notes.pdf", "%PDF-1.4\n");
    for (const std::string source : {"subtitles", "notes.pdf"}) {
        test::MpvRemote mpv = start({"long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 60, 90));
        const std::string address = "file://" + (player.folder / source).native() + "\r\n";
        EXPECT_TRUE(FileManager().drag(address, test::Screen().wait_for_window()));
        ASSERT_TRUE(test::eventually([&] { return mpv.property("idle-active") == Json(true); }));
        std::this_thread::sleep_for(std::chrono::seconds(1));  // the viewer reads why
        quit_with_capital_q();
        mpv = start({"long.mkv"});
        EXPECT_TRUE(plays_within(mpv, 60, 90)) << source;
        quit_with_capital_q();
    }
}

}  // namespace
}  // namespace qv::app
