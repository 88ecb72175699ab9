#include "platform/accent.h"

#include <fmt/core.h>

#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "platform/linux/gio.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

constexpr const char* portal = "org.freedesktop.portal.Desktop";
constexpr const char* settings = "org.freedesktop.portal.Settings";
constexpr const char* object = "/org/freedesktop/portal/desktop";
constexpr const char* group = "org.freedesktop.appearance";

// Red, green and blue from 0 to 1; anything else means that there is no colour.
std::optional<std::string> accent_colour_text(GVariant* value) {
    Gio<GVariant> inner(::g_variant_ref(value));
    while (::g_variant_is_of_type(inner.get(), G_VARIANT_TYPE_VARIANT) != 0) {
        inner.reset(::g_variant_get_variant(inner.get()));
    }
    if (::g_variant_is_of_type(inner.get(), G_VARIANT_TYPE("(ddd)")) == 0) return std::nullopt;
    std::array<double, 3> color{};
    ::g_variant_get(inner.get(), "(ddd)", &color[0], &color[1], &color[2]);
    std::string text = "#";
    for (double part : color) {
        if (!(part >= 0 && part <= 1)) return std::nullopt;
        text += fmt::format("{:02x}", std::lround(part * 255));
    }
    return text;
}

struct Follower {
    std::function<void(std::string color)> report;

    void read(GVariant* value) const {
        if (auto color = accent_colour_text(value)) report(*std::move(color));
    }
    static void on_change(GDBusConnection*, const char*, const char*, const char*, const char*,
                          GVariant* change, void* self) {
        const char* name = nullptr;
        GVariant* value = nullptr;
        ::g_variant_get(change, "(&s&sv)", nullptr, &name, &value);
        const Gio<GVariant> owned(value);
        if (std::string_view(name) == "accent-color") static_cast<Follower*>(self)->read(value);
    }

    void run() {
        const Gio<GMainContext> context(::g_main_context_new());
        ::g_main_context_push_thread_default(context.get());
        const auto session = session_bus();
        if (!session) return;
        GDBusConnection* const bus = session->get();
        ::g_dbus_connection_signal_subscribe(bus, portal, settings, "SettingChanged", object, group,
                                             G_DBUS_SIGNAL_FLAGS_NONE, on_change, this, nullptr);
        const Gio<GVariant> answer(::g_dbus_connection_call_sync(
            bus, portal, object, settings, "Read", ::g_variant_new("(ss)", group, "accent-color"),
            G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        if (answer) read(Gio<GVariant>(::g_variant_get_child_value(answer.get(), 0)).get());
        while (::g_dbus_connection_is_closed(bus) == 0) ::g_main_context_iteration(context.get(), TRUE);
    }
};

}  // namespace

Result<> follow_accent_color(std::function<void(std::string color)> report) {
    return start_detached_thread("accent-color",
                                 [follower = Follower{std::move(report)}]() mutable { follower.run(); });
}

}  // namespace qv::platform
