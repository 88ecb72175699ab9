#include "platform/clipboard.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <map>
#include <utility>

#include "platform/linux/x11.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

using namespace x11;

// More than this does not travel in one message.
constexpr std::size_t largest_piece = 128 * 1024;
constexpr auto manager_timeout = std::chrono::seconds(2);

// Owns the clipboard and hands its content to whoever asks, until somebody else owns it: the next program to
// copy something, or the desktop's clipboard manager, which keeps the content beyond the end of this program.
class Owner {
public:
    static Result<std::unique_ptr<Owner>> make(std::vector<ClipboardForm> forms) {
        Connection connection(::xcb_connect(nullptr, nullptr));
        if (::xcb_connection_has_error(connection.get()) != 0) return fail("there is no display");
        std::unique_ptr<Owner> owner(new Owner(std::move(connection), std::move(forms)));
        if (!owner->owns()) return fail("the desktop keeps the clipboard to itself");
        return owner;
    }

    // Ready once the manager has a copy, or there is none.
    std::future<void> saved() { return saved_.get_future(); }

    void serve() {
        // Without a manager the request comes back unanswered.
        ::xcb_convert_selection(display(), window_, atom("CLIPBOARD_MANAGER"), save_targets_, save_targets_,
                                XCB_CURRENT_TIME);
        ::xcb_flush(display());
        // A manager becomes the owner before it has read everything, and reports when it is done.
        for (bool owns = true; owns || saving_ || !unfinished_.empty();) {
            const Event event{::xcb_wait_for_event(display())};
            if (!event) return;
            switch (type_of(*event)) {
                case XCB_SELECTION_REQUEST: answer(as<xcb_selection_request_event_t>(*event)); break;
                case XCB_PROPERTY_NOTIFY: go_on(as<xcb_property_notify_event_t>(*event)); break;
                case XCB_SELECTION_NOTIFY: end_saving(); break;
                case XCB_DESTROY_NOTIFY: forget(as<xcb_destroy_notify_event_t>(*event).window); break;
                case XCB_SELECTION_CLEAR: owns = false; break;
                default: break;
            }
        }
    }

private:
    Owner(Connection connection, std::vector<ClipboardForm> forms)
        : connection_(std::move(connection)),
          forms_(std::move(forms)),
          window_(::xcb_generate_id(display())),
          clipboard_(atom("CLIPBOARD")),
          targets_(atom("TARGETS")),
          several_(atom("MULTIPLE")),
          save_targets_(atom("SAVE_TARGETS")),
          in_pieces_(atom("INCR")) {
        for (const ClipboardForm& form : forms_) types_.push_back(atom(form.type));
        const xcb_screen_t* screen = ::xcb_setup_roots_iterator(::xcb_get_setup(display())).data;
        ::xcb_create_window(display(), XCB_COPY_FROM_PARENT, window_, screen->root, 0, 0, 1, 1, 0,
                            XCB_WINDOW_CLASS_INPUT_ONLY, screen->root_visual, 0, nullptr);
        ::xcb_set_selection_owner(display(), window_, clipboard_, XCB_CURRENT_TIME);
    }

    xcb_connection_t* display() const { return connection_.get(); }

    xcb_atom_t atom(const std::string& name) const {
        const auto cookie =
            ::xcb_intern_atom(display(), 0, static_cast<std::uint16_t>(name.size()), name.c_str());
        const Reply<xcb_intern_atom_reply_t> reply(::xcb_intern_atom_reply(display(), cookie, nullptr));
        return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
    }

    bool owns() const {
        const auto cookie = ::xcb_get_selection_owner(display(), clipboard_);
        const Reply<xcb_get_selection_owner_reply_t> reply(
            ::xcb_get_selection_owner_reply(display(), cookie, nullptr));
        return reply && reply->owner == window_;
    }

    // What is asked for comes as a property of the asking window.
    void answer(const xcb_selection_request_event_t& request) {
        xcb_selection_notify_event_t notice{};
        notice.response_type = XCB_SELECTION_NOTIFY;
        notice.time = request.time;
        notice.requestor = request.requestor;
        notice.selection = request.selection;
        notice.target = request.target;
        const xcb_atom_t property = request.property == XCB_ATOM_NONE ? request.target : request.property;
        if (deliver(request.requestor, property, request.target)) notice.property = property;
        ::xcb_send_event(display(), 0, request.requestor, 0, reinterpret_cast<const char*>(&notice));
        ::xcb_flush(display());
    }

    bool deliver(xcb_window_t window, xcb_atom_t property, xcb_atom_t type) {
        if (type == targets_) {
            std::vector<std::uint32_t> known(types_.begin(), types_.end());
            known.insert(known.end(), {targets_, several_});
            set_property(display(), window, property, XCB_ATOM_ATOM, known);
            return true;
        }
        if (type == several_) return deliver_several(window, property);
        const auto found = std::ranges::find(types_, type);
        if (found == types_.end()) return false;
        const std::string_view content =
            ByteView(forms_[static_cast<std::size_t>(found - types_.begin())].content).text();
        if (content.size() <= largest_piece) {
            set_property(display(), window, property, type, content);
            return true;
        }
        // The asking program deletes each piece when it has read it, which asks for the next.
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        ::xcb_change_window_attributes(display(), window, XCB_CW_EVENT_MASK, &events);
        set_property(display(), window, property, in_pieces_,
                     std::vector{static_cast<std::uint32_t>(content.size())});
        unfinished_[{window, property}] = {type, content};
        return true;
    }

    // The property lists pairs of a type and the property for it. What cannot be had is struck out.
    bool deliver_several(xcb_window_t window, xcb_atom_t property) {
        auto list = read_property<std::uint32_t>(display(), window, property);
        for (std::size_t at = 0; at + 1 < list.size(); at += 2) {
            const bool known = list[at] != several_ && deliver(window, list[at + 1], list[at]);
            if (!known) list[at + 1] = XCB_ATOM_NONE;
        }
        set_property(display(), window, property, atom("ATOM_PAIR"), list);
        return !list.empty();
    }

    void go_on(const xcb_property_notify_event_t& change) {
        if (change.state != XCB_PROPERTY_DELETE) return;
        const auto found = unfinished_.find({change.window, change.atom});
        if (found == unfinished_.end()) return;
        auto& [type, rest] = found->second;
        const std::string_view piece = rest.substr(0, largest_piece);
        set_property(display(), change.window, change.atom, type, piece);  // an empty one is the end
        ::xcb_flush(display());
        rest.remove_prefix(piece.size());
        if (piece.empty()) unfinished_.erase(found);
    }

    void end_saving() {
        if (std::exchange(saving_, false)) saved_.set_value();
    }

    // The reader may have been the manager.
    void forget(xcb_window_t gone) {
        std::erase_if(unfinished_, [gone](const auto& piece) { return piece.first.first == gone; });
        end_saving();
    }

    Connection connection_;
    std::vector<ClipboardForm> forms_;
    std::vector<xcb_atom_t> types_;  // one for each form
    xcb_window_t window_;
    xcb_atom_t clipboard_, targets_, several_, save_targets_, in_pieces_;
    std::map<std::pair<xcb_window_t, xcb_atom_t>, std::pair<xcb_atom_t, std::string_view>> unfinished_;
    bool saving_ = true;
    std::promise<void> saved_;
};

}  // namespace

Result<> put_on_clipboard(std::vector<ClipboardForm> forms) {
    QV_TRY(auto owner, Owner::make(std::move(forms)));
    const auto saved = owner->saved();
    QV_TRY(start_detached_thread("clipboard", [owner = std::move(owner)] { owner->serve(); }));
    saved.wait_for(manager_timeout);  // the program may end right after
    return {};
}

}  // namespace qv::platform
