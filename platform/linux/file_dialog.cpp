#include "platform/file_dialog.h"

#include <fmt/core.h>

#include <algorithm>
#include <optional>
#include <string>

#include "platform/linux/gio.h"
#include "platform/random.h"

namespace qv::platform {

namespace {

using Files = std::vector<std::filesystem::path>;

// Every desktop shows its own dialog behind this service.
constexpr const char* portal = "org.freedesktop.portal.Desktop";

// Where a thread that has no loop of its own hears the answers to its requests.
class AnswerLoop {
public:
    AnswerLoop() : context_(::g_main_context_new()) { ::g_main_context_push_thread_default(context_.get()); }
    ~AnswerLoop() { ::g_main_context_pop_thread_default(context_.get()); }
    AnswerLoop(const AnswerLoop&) = delete;
    AnswerLoop& operator=(const AnswerLoop&) = delete;

    void wait() { ::g_main_context_iteration(context_.get(), TRUE); }
    GMainContext* context() const { return context_.get(); }

private:
    Gio<GMainContext> context_;
};

Files chosen_files(GVariant* response) {
    std::uint32_t outcome = 0;  // 0: the viewer has chosen
    GVariant* details = nullptr;
    ::g_variant_get(response, "(u@a{sv})", &outcome, &details);
    const Gio<GVariant> owned(details);
    GVariantIter* uris = nullptr;
    if (outcome != 0 || ::g_variant_lookup(details, "uris", "as", &uris) == 0) return {};
    Files files;
    const char* uri = nullptr;
    while (::g_variant_iter_loop(uris, "&s", &uri) != 0) {
        const Gio<char> path(::g_filename_from_uri(uri, nullptr, nullptr));
        if (path) files.emplace_back(path.get());
    }
    ::g_variant_iter_free(uris);
    return files;
}

// One question to the portal, from before it is asked, so that no answer is missed.
class Request {
public:
    Request(GDBusConnection* bus, std::string token, GMainContext* loop)
        : bus_(bus), token_(std::move(token)) {
        std::string sender = ::g_dbus_connection_get_unique_name(bus) + 1;
        std::ranges::replace(sender, '.', '_');
        path_ = fmt::format("/org/freedesktop/portal/desktop/request/{}/{}", sender, token_);
        answer_ = ::g_dbus_connection_signal_subscribe(bus, portal, "org.freedesktop.portal.Request",
                                                       "Response", path_.c_str(), nullptr,
                                                       G_DBUS_SIGNAL_FLAGS_NONE, on_response, this, nullptr);
        end_ = ::g_dbus_connection_signal_subscribe(bus, "org.freedesktop.DBus", "org.freedesktop.DBus",
                                                    "NameOwnerChanged", "/org/freedesktop/DBus", portal,
                                                    G_DBUS_SIGNAL_FLAGS_NONE, on_new_owner, this, nullptr);
        closed_ = ::g_signal_connect_data(
            bus, "closed", G_CALLBACK(on_close), ::g_main_context_ref(loop),
            [](void* context, GClosure*) { ::g_main_context_unref(static_cast<GMainContext*>(context)); },
            GConnectFlags(0));
    }
    ~Request() {
        ::g_signal_handler_disconnect(bus_, closed_);
        ::g_dbus_connection_signal_unsubscribe(bus_, answer_);
        ::g_dbus_connection_signal_unsubscribe(bus_, end_);
    }
    Request(const Request&) = delete;
    Request& operator=(const Request&) = delete;

    Result<> ask(const FileDialog& dialog) const {
        GVariantBuilder options;
        ::g_variant_builder_init(&options, G_VARIANT_TYPE_VARDICT);
        const auto add = [&](const char* name, GVariant* value) {
            ::g_variant_builder_add(&options, "{sv}", name, value);
        };
        add("handle_token", ::g_variant_new_string(token_.c_str()));
        add("multiple", ::g_variant_new_boolean(dialog.multiple));
        add("directory", ::g_variant_new_boolean(dialog.folders));
        const std::string window = dialog.window == 0 ? "" : fmt::format("x11:{:x}", dialog.window);
        const char* title = dialog.folders ? "Select Folder" : "Open";
        // The portal may take long to start.
        const Gio<GCancellable> cancellable(::g_cancellable_new());
        const std::stop_callback cancel(dialog.stop, [&] { ::g_cancellable_cancel(cancellable.get()); });
        GError* problem = nullptr;
        const Gio<GVariant> handle(::g_dbus_connection_call_sync(
            bus_, portal, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.FileChooser", "OpenFile",
            ::g_variant_new("(ssa{sv})", window.c_str(), title, &options), nullptr, G_DBUS_CALL_FLAGS_NONE,
            -1, cancellable.get(), &problem));
        if (problem) return fail(error_from(problem));
        return {};
    }

    // Takes the dialog off the screen; no answer follows.
    void close() const {
        ::g_dbus_connection_call(bus_, portal, path_.c_str(), "org.freedesktop.portal.Request", "Close",
                                 nullptr, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr,
                                 nullptr);
    }

    std::optional<Result<Files>> answer;

private:
    static void on_response(GDBusConnection*, const char*, const char*, const char*, const char*,
                            GVariant* response, void* self) {
        static_cast<Request*>(self)->answer = chosen_files(response);
    }
    static void on_new_owner(GDBusConnection*, const char*, const char*, const char*, const char*,
                             GVariant* change, void* self) {
        const char* owner = nullptr;
        ::g_variant_get(change, "(&s&s&s)", nullptr, nullptr, &owner);
        if (*owner == '\0') static_cast<Request*>(self)->answer = fail("the desktop's dialog has crashed");
    }
    // On the thread that opened the connection; the loop looks for itself.
    static void on_close(GDBusConnection*, gboolean, GError*, void* loop) {
        ::g_main_context_wakeup(static_cast<GMainContext*>(loop));
    }

    GDBusConnection* bus_;
    std::string token_;
    std::string path_;  // of the portal's object for this request
    unsigned answer_ = 0;
    unsigned end_ = 0;
    unsigned long closed_ = 0;
};

}  // namespace

Result<Files> run_open_file_dialog(const FileDialog& dialog) {
    AnswerLoop loop;
    QV_TRY(const auto bus, session_bus());
    Request request(bus.get(), fmt::format("quorvane{}", random_number<std::uint32_t>()), loop.context());
    if (auto asked = request.ask(dialog); !asked && !dialog.stop.stop_requested()) return fail(asked.error());
    const std::stop_callback wake(dialog.stop, [&] { ::g_main_context_wakeup(loop.context()); });
    while (!request.answer) {
        if (dialog.stop.stop_requested()) {
            request.close();
            return Files();
        }
        if (::g_dbus_connection_is_closed(bus.get()) != 0) return fail("the desktop's services have ended");
        loop.wait();
    }
    return *std::move(request.answer);
}

}  // namespace qv::platform
