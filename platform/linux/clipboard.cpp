#include "platform/clipboard.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <map>
#include <memory>
#include <utility>

#include "platform/linux/x11.h"
#include "platform/locked.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

using namespace x11;

// More than this does not travel in one message.
constexpr std::size_t largest_piece = 128 * 1024;

// Owns the clipboard and hands its content to whoever asks, until somebody else owns it.
class Owner {
public:
    static Result<std::shared_ptr<Owner>> make(std::vector<ClipboardForm> forms) {
        Connection connection(::xcb_connect(nullptr, nullptr));
        if (::xcb_connection_has_error(connection.get()) != 0) return fail("there is no display");
        std::shared_ptr<Owner> owner(new Owner(std::move(connection), std::move(forms)));
        if (owner->owner_of(owner->clipboard_) != owner->window_)
            return fail("the desktop keeps the clipboard to itself");
        return owner;
    }

    void serve() {
        while (const Event event{::xcb_wait_for_event(display())}) {
            switch (type_of(*event)) {
                case XCB_SELECTION_REQUEST: answer(as<xcb_selection_request_event_t>(*event)); break;
                case XCB_PROPERTY_NOTIFY: go_on(as<xcb_property_notify_event_t>(*event)); break;
                case XCB_SELECTION_NOTIFY:
                    if (as<xcb_selection_notify_event_t>(*event).selection == manager_) return;
                    break;
                case XCB_SELECTION_CLEAR:
                    if (!is_leaving_) return;
                    break;  // the manager owns the clipboard, but does not have everything yet
                default: break;
            }
        }
    }

    // Any thread. The manager asks for every form and then answers, which ends serve(). False when there is
    // none.
    bool leave_to_manager() {
        if (owner_of(manager_) == XCB_NONE) return false;
        is_leaving_ = true;
        const xcb_atom_t save = atom("SAVE_TARGETS");
        set_property(display(), window_, save, XCB_ATOM_ATOM, types_);
        ::xcb_convert_selection(display(), window_, manager_, save, save, XCB_CURRENT_TIME);
        ::xcb_flush(display());
        return true;
    }

private:
    Owner(Connection connection, std::vector<ClipboardForm> forms)
        : connection_(std::move(connection)),
          forms_(std::move(forms)),
          window_(::xcb_generate_id(display())),
          clipboard_(atom("CLIPBOARD")),
          manager_(atom("CLIPBOARD_MANAGER")),
          targets_(atom("TARGETS")),
          multiple_(atom("MULTIPLE")),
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

    xcb_window_t owner_of(xcb_atom_t selection) const {
        const auto cookie = ::xcb_get_selection_owner(display(), selection);
        const Reply<xcb_get_selection_owner_reply_t> reply(
            ::xcb_get_selection_owner_reply(display(), cookie, nullptr));
        return reply ? reply->owner : xcb_window_t{XCB_NONE};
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
            known.insert(known.end(), {targets_, multiple_});
            set_property(display(), window, property, XCB_ATOM_ATOM, known);
            return true;
        }
        if (type == multiple_) return deliver_each(window, property);
        const auto found = std::ranges::find(types_, type);
        if (found == types_.end()) return false;
        const std::string_view content =
            ByteView(forms_[static_cast<std::size_t>(found - types_.begin())].content).text();
        if (content.size() <= largest_piece) {
            set_property(display(), window, property, type, content);
            return true;
        }
        // The asking program deletes each piece when it has read it, which asks for the next.
        const std::uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
        ::xcb_change_window_attributes(display(), window, XCB_CW_EVENT_MASK, &changes);
        set_property(display(), window, property, in_pieces_,
                     std::vector{static_cast<std::uint32_t>(content.size())});
        unfinished_[{window, property}] = {type, content};
        return true;
    }

    // The property lists pairs of a type and the property that it is wanted in.
    bool deliver_each(xcb_window_t window, xcb_atom_t property) {
        auto wanted = read_property<std::uint32_t>(display(), window, property);
        for (std::size_t i = 0; i + 1 < wanted.size(); i += 2) {
            if (wanted[i] == multiple_ || !deliver(window, wanted[i + 1], wanted[i]))
                wanted[i + 1] = XCB_NONE;
        }
        set_property(display(), window, property, atom("ATOM_PAIR"), wanted);
        return true;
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

    Connection connection_;
    std::vector<ClipboardForm> forms_;
    std::vector<xcb_atom_t> types_;  // one for each form
    std::atomic<bool> is_leaving_ = false;
    xcb_window_t window_;
    xcb_atom_t clipboard_, manager_, targets_, multiple_, in_pieces_;
    std::map<std::pair<xcb_window_t, xcb_atom_t>, std::pair<xcb_atom_t, std::string_view>> unfinished_;
};

// The latest owner, and the end of its thread.
struct Serving {
    std::weak_ptr<Owner> owner;
    std::shared_future<void> end;
};

Locked<Serving>& latest() {
    static auto& serving = *new Locked<Serving>;
    return serving;
}

}  // namespace

Result<> put_on_clipboard(std::vector<ClipboardForm> forms) {
    QV_TRY(auto owner, Owner::make(std::move(forms)));
    std::promise<void> end;
    latest().set({owner, end.get_future().share()});
    return start_detached_thread("clipboard", [owner = std::move(owner), end = std::move(end)]() mutable {
        owner->serve();
        owner.reset();
        end.set_value();
    });
}

void leave_clipboard_to_desktop(std::chrono::milliseconds timeout) {
    const Serving serving = latest().get();
    bool taken = false;
    if (const auto owner = serving.owner.lock()) taken = owner->leave_to_manager();
    if (taken) serving.end.wait_for(timeout);
}

}  // namespace qv::platform
