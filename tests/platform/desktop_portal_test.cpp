// What the desktop answers to every program, whichever desktop it is.
#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>

#include "platform/accent.h"
#include "platform/file_dialog.h"
#include "platform/linux/gio.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/second_process.h"

namespace qv::platform {
namespace {

constexpr const char* interfaces = R"(<node>
    <interface name="org.freedesktop.portal.FileChooser"><method name="OpenFile">
        <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="a{sv}" direction="in"/>
        <arg type="o" direction="out"/>
    </method></interface>
    <interface name="org.freedesktop.portal.Settings"><method name="Read">
        <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="v" direction="out"/>
    </method></interface></node>)";

void kill_bus(GDBusConnection* bus) {
    const Gio<GVariant> answer(::g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
        "GetConnectionUnixProcessID", ::g_variant_new("(s)", "org.freedesktop.DBus"), nullptr,
        G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    std::uint32_t process = 0;
    ::g_variant_get(answer.get(), "(u)", &process);
    ::kill(static_cast<pid_t>(process), SIGKILL);
}

// The viewer of this desktop chooses two files where he may, closes every other dialog for files, and
// crashes the dialog for a folder. That for several folders takes the whole session's bus along.
void open_file(GDBusConnection* bus, const char* sender, const char*, const char*, const char*,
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
    if (std::string(window) == "x11:7") return;  // he cannot make up his mind
    if (folders != 0 && multiple != 0) {
        kill_bus(bus);
        return;
    }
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

// He likes red, and changes his mind at once.
void read_setting(GDBusConnection* bus, const char*, const char* object, const char* interface, const char*,
                  GVariant*, GDBusMethodInvocation* call, void*) {
    ::g_dbus_method_invocation_return_value(call, ::g_variant_new_parsed("(<<(1.0, 0.0, 0.0)>>,)"));
    for (const char* change : {"('org.freedesktop.appearance', 'color-scheme', <uint32 1>)",
                               "('org.freedesktop.appearance', 'accent-color', <(-1.0, 0.0, 0.0)>)",
                               "('org.freedesktop.appearance', 'accent-color', <(0.1, 0.45, 0.91)>)"}) {
        ::g_dbus_connection_emit_signal(bus, nullptr, object, interface, "SettingChanged",
                                        ::g_variant_new_parsed(change), nullptr);
    }
}

// Serves on a thread of its own until the process ends. From its start on, since the session would start the
// real desktop's answers otherwise.
void start_desktop() {
    static auto& started = *new std::promise<void>;
    std::thread([] {
        GMainContext* context = ::g_main_context_new();
        ::g_main_context_push_thread_default(context);
        const Gio<char> address(::g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
        const auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        GDBusConnection* bus =
            ::g_dbus_connection_new_for_address_sync(address.get(), flags, nullptr, nullptr, nullptr);
        GDBusNodeInfo* node = ::g_dbus_node_info_new_for_xml(interfaces, nullptr);
        const GDBusInterfaceVTable choosing{open_file, nullptr, nullptr, {}};
        const GDBusInterfaceVTable settings{read_setting, nullptr, nullptr, {}};
        const auto on_start = [](GDBusConnection*, const char*, void* promise) {
            static_cast<std::promise<void>*>(promise)->set_value();
        };
        const char* object = "/org/freedesktop/portal/desktop";
        ::g_dbus_connection_register_object(bus, object, node->interfaces[0], &choosing, nullptr, nullptr,
                                            nullptr);
        ::g_dbus_connection_register_object(bus, object, node->interfaces[1], &settings, nullptr, nullptr,
                                            nullptr);
        ::g_bus_own_name_on_connection(bus, "org.freedesktop.portal.Desktop", G_BUS_NAME_OWNER_FLAGS_NONE,
                                       on_start, nullptr, &started, nullptr);
        for (;;) ::g_main_context_iteration(context, TRUE);
    }).detach();
    started.get_future().wait();
}

// Runs the test once more in a desktop session of its own; true there.
bool runs_in_session() {
    if (!test::played_part().empty()) return true;
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string filter = std::string("--gtest_filter=DesktopPortal.") + test->name();
    const auto finished = run_program({.program = "/usr/bin/dbus-run-session",
                                       .arguments = {"--", program_path().value(), filter},
                                       .environment = {{"QV_TEST_PART", "session"}}});
    EXPECT_TRUE(finished && finished->exit_code == 0) << finished->output << finished->errors;
    return false;
}

TEST(DesktopPortal, ReturnsTheFilesThatTheViewerChooses) {
    if (!runs_in_session()) return;
    start_desktop();
    const std::vector<std::filesystem::path> two = {"/a b.mkv", "/ü.srt"};
    EXPECT_EQ(run_open_file_dialog({.multiple = true, .window = 42}), two);
    EXPECT_EQ(run_open_file_dialog({}), std::vector<std::filesystem::path>());
    EXPECT_FALSE(run_open_file_dialog({.folders = true}));
}

TEST(DesktopPortal, ADialogThatWaitsCanBeStopped) {
    if (!runs_in_session()) return;
    start_desktop();
    std::stop_source closing;
    auto chosen =
        std::async([&] { return run_open_file_dialog({.window = 7, .stop = closing.get_token()}); });
    EXPECT_EQ(chosen.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    closing.request_stop();
    EXPECT_EQ(chosen.get(), std::vector<std::filesystem::path>());
}

TEST(DesktopPortal, TheProgramOutlivesTheSessionsBus) {
    if (!runs_in_session()) return;
    start_desktop();
    EXPECT_EQ(run_open_file_dialog({.multiple = true, .folders = true}).error().message(),
              "the desktop's services have ended");
}

TEST(DesktopPortal, ReportsTheAccentColor) {
    if (!runs_in_session()) return;
    start_desktop();
    auto reported = std::make_shared<std::promise<std::string>>();
    ASSERT_TRUE(follow_accent_color([reported, colors = std::string()](const std::string& color) mutable {
        colors += color;
        if (color == "#1a73e8") reported->set_value(colors);
    }));
    auto colors = reported->get_future();
    ASSERT_EQ(colors.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    EXPECT_EQ(colors.get(), "#ff0000#1a73e8");
}

}  // namespace
}  // namespace qv::platform
