#include "platform/file_dialog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>

#include "platform/linux/gio.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/second_process.h"

namespace qv::platform {
namespace {

constexpr const char* interface = R"(<node><interface name="org.freedesktop.portal.FileChooser">
    <method name="OpenFile">
        <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="a{sv}" direction="in"/>
        <arg type="o" direction="out"/>
    </method></interface></node>)";

// Stands for the desktop. Its viewer chooses two files where he may, closes every other dialog for files, and
// crashes the dialog for folders.
void answer(GDBusConnection* bus, const char* sender, const char*, const char*, const char*,
            GVariant* question, GDBusMethodInvocation* call, void*) {
    const char* window = nullptr;
    GVariant* options = nullptr;
    ::g_variant_get(question, "(&s&s@a{sv})", &window, nullptr, &options);
    const Gio<GVariant> owned(options);
    const char* token = nullptr;
    gboolean multiple = 0;
    gboolean folders = 0;
    ::g_variant_lookup(options, "handle_token", "&s", &token);
    ::g_variant_lookup(options, "multiple", "b", &multiple);
    ::g_variant_lookup(options, "directory", "b", &folders);
    std::string path = std::string("/org/freedesktop/portal/desktop/request/") + (sender + 1) + "/" + token;
    std::ranges::replace(path, '.', '_');
    ::g_dbus_method_invocation_return_value(call, ::g_variant_new("(o)", path.c_str()));
    if (folders != 0) {
        ::g_dbus_connection_close_sync(bus, nullptr, nullptr);
        return;
    }
    const char* response = multiple != 0 && std::string(window) == "x11:2a"
                               ? "(uint32 0, {'uris': <['file:///a%20b.mkv', 'file:///%C3%BC.srt']>})"
                               : "(uint32 1, @a{sv} {})";
    ::g_dbus_connection_emit_signal(bus, sender, path.c_str(), "org.freedesktop.portal.Request", "Response",
                                    ::g_variant_new_parsed(response), nullptr);
}

// Serves on a thread of its own until the process ends.
void start_desktop() {
    std::thread([] {
        GMainContext* context = ::g_main_context_new();
        ::g_main_context_push_thread_default(context);
        const Gio<char> address(::g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
        const auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        GDBusConnection* bus =
            ::g_dbus_connection_new_for_address_sync(address.get(), flags, nullptr, nullptr, nullptr);
        GDBusNodeInfo* node = ::g_dbus_node_info_new_for_xml(interface, nullptr);
        const GDBusInterfaceVTable table{answer, nullptr, nullptr, {}};
        ::g_dbus_connection_register_object(bus, "/org/freedesktop/portal/desktop", node->interfaces[0],
                                            &table, nullptr, nullptr, nullptr);
        ::g_bus_own_name_on_connection(bus, "org.freedesktop.portal.Desktop", G_BUS_NAME_OWNER_FLAGS_NONE,
                                       nullptr, nullptr, nullptr, nullptr);
        for (;;) ::g_main_context_iteration(context, TRUE);
    }).detach();
}

TEST(FileDialog, GivesWhatTheViewerChooses) {
    if (test::played_part().empty()) {
        const auto finished =
            run_program({.program = "/usr/bin/dbus-run-session",
                         .arguments = {"--", program_path().value(), "--gtest_filter=FileDialog.GivesWhat*"},
                         .environment = {{"QV_TEST_PART", "session"}}});
        ASSERT_TRUE(finished) << finished.error().message();
        EXPECT_EQ(finished->exit_code, 0) << finished->output << finished->errors;
        return;
    }
    start_desktop();
    const std::vector<std::filesystem::path> two = {"/a b.mkv", "/ü.srt"};
    EXPECT_EQ(choose_files({.multiple = true, .window = 42}), two);
    EXPECT_EQ(choose_files({}), std::vector<std::filesystem::path>());
    EXPECT_FALSE(choose_files({.folders = true}));
}

}  // namespace
}  // namespace qv::platform
