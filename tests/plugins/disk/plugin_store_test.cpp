#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "host/event_sink.h"
#include "platform/descriptor.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "src/home/secrets.h"
#include "src/plugins/disk/developer_folders.h"
#include "src/plugins/disk/install.h"
#include "src/plugins/disk/key_value_store.h"
#include "src/plugins/disk/plugin_secrets.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/disk/removal.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/keyring_session.h"
#include "tests/support/plugin_package.h"
#include "tests/support/results.h"
#include "tests/support/second_process.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;
using test::failure_of;
using test::plugin_files;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using enum Permission;

constexpr std::string_view asks =
    R"("hosts": ["*.example.org"], "userHosts": true, "permissions": [{"name": "net"},
    {"name": "storage"}, {"name": "secrets"}, {"name": "storage.synced", "optional": true}, {"name": "toast", "optional": true}])";

void forget_nothing(const std::string& /*id*/) {}

struct InstalledPlugins : testing::Test {
    Result<PluginListEntry> install(const test::PluginFiles& files, PermissionChoices choices = {}) {
        QV_TRY(platform::replace_file(package, test::zip_of(files), {.durable = false}));
        QV_TRY(const PackageReview review, review_package(folders, package));
        return install_package(folders, package, FileSource{"p"},
                               {review.plugin.hash, review.incumbent, std::move(choices), true});
    }
    static PluginCopy copy_of(const PluginListEntry& plugin) {
        return {plugin.manifest.id, plugin.hash, plugin.record.vault};
    }
    PluginCopy run(const std::string& id, PermissionChoices choices = {}) {
        return copy_of(install(plugin_files(id, "1.0.0", asks), std::move(choices)).value());
    }
    Result<> remove(const std::string& id) { return remove_plugin(folders, id, forget_nothing); }
    PluginStore store(const PluginCopy& copy, StoreKind kind = StoreKind::local) {
        return PluginStore::open(folders, copy, kind).value();
    }
    void write(const fs::path& path, std::string_view text) {
        write_file_atomically(home / path, text).value();
    }
    std::string text_of(const fs::path& path) {
        return platform::read_file(home / path).value_or("(missing)");
    }
    std::set<std::string> names_in(const fs::path& folder) {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder)) names.insert(entry.path().filename());
        return names;
    }

    test::TemporaryFolder home;
    PluginFolders folders = plugin_folders(home.path());
    fs::path package = home / "p.qvplugin";
};

TEST_F(InstalledPlugins, OneThatAnotherWindowIsUpdatingIsListedStartsAndCanBeUpdated) {
    const PluginCopy copy = run("demo");
    const auto half_update = [&] {  // for good when that window is ended just then
        fs::rename(folders.plugins / "demo", folders.plugins / ".removed-demo-1");
        write("plugins/demo/main.js", "");
    };
    half_update();
    EXPECT_TRUE(list_plugins(folders).value().at(0).enabled);
    half_update();
    EXPECT_EQ(files_digest_hex(read_approved_package(folders, "demo").value().files), copy.files);
    half_update();
    EXPECT_EQ(review_package(folders, package).value().installed->hash, copy.files);

    const fs::path offered = home / "offered.qvplugin";
    fs::copy_file(package, offered);
    const std::jthread window([&](const std::stop_token& end) {
        for (int round = 0; !end.stop_requested(); ++round) {
            auto files = plugin_files("demo", "1.0.0", asks);
            files["main.js"] = std::string(200'000, round % 2 == 0 ? 'a' : 'b');
            EXPECT_OK(install(files));
        }
    });
    const PluginFolders own = plugin_folders(home.path());
    for (int round = 0; round < 1000; ++round) ASSERT_OK(review_package(own, offered));
}

TEST_F(InstalledPlugins, AnUpdateKeepsGrantsAndDataAndCutsTheOldCopyOff) {
    const PluginCopy old_copy = run("demo", {.give = {toast, storage_synced}, .refuse = {net}});
    ASSERT_OK(store(old_copy).set("a", "1"));
    ASSERT_OK(change_plugins_state(folders, [](State& state) -> Result<> {
        state.plugins["demo"].origins = {"https://nas:443"};
        state.plugins["demo"].addresses = {{"https://nas:443", {"https://[fd00::1]:443"}}};
        return {};
    }));

    const auto updated =
        install(plugin_files("demo", "1.1.0", asks), {.give = {toast}, .refuse = {toast}}).value();
    EXPECT_THAT(updated.record.permissions, ElementsAre(net, storage, secrets, storage_synced));
    EXPECT_THAT(updated.fetch,
                ElementsAre("https://*.example.org/*", "https://nas/*", R"(https://[fd00\:\:1]/*)"));
    EXPECT_EQ(store(copy_of(updated)).get("a"), "1");
    EXPECT_THAT(failure_of(PluginStore::open(folders, old_copy, StoreKind::local)),
                HasSubstr("was replaced"));
    ASSERT_OK(check_plugin_may_reach(folders, "demo", "https://NAS/film?key"));
    EXPECT_EQ(failure_of(check_plugin_may_reach(folders, "demo", "http://nas/film?key")),
              "nas:80 is not an address this plugin may reach");

    EXPECT_EQ(failure_of(install(plugin_files("demo", "1.1.0-rc.1"))),
              R"(plugin-failure:{"kind":"older","id":"demo","version":"1.1.0-rc.1","installed":"1.1.0"})");
    EXPECT_THAT(install(plugin_files("demo", "2.0.0")).value().record.origins, ElementsAre());
    EXPECT_THAT(names_in(folders.plugins),
                ElementsAre(".state.lock", ".state.turn", "demo", "state.json", "state.json.copy"));
}

TEST_F(InstalledPlugins, OnlyWhatTheViewerSawIsInstalledOrRun) {
    const PluginCopy copy = run("demo");
    const PackageReview review = review_package(folders, package).value();
    const InstallDecisions decisions{review.plugin.hash, review.incumbent};
    ASSERT_OK(set_optional_permission(folders, "demo", toast, true));
    EXPECT_EQ(failure_of(install_package(folders, package, FileSource{}, decisions)),
              R"(plugin-failure:{"kind":"changed","id":"demo"})");
    write(package, test::zip_of(plugin_files("demo", "9.0.0")));
    EXPECT_EQ(failure_of(install_package(folders, package, FileSource{}, decisions)),
              "the package changed since it was looked at");
    EXPECT_THAT(failure_of(set_optional_permission(folders, "demo", net, false)),
                HasSubstr("does not ask for this"));

    write("plugins/demo/main.js", "edited");
    const PluginListEntry edited = list_plugins(folders).value().at(0);
    EXPECT_FALSE(edited.approved || edited.enabled || edited.permissions[0].granted || !edited.fetch.empty());
    EXPECT_THAT(failure_of(read_approved_package(folders, "demo")),
                HasSubstr("changed since they were approved"));
    EXPECT_THAT(failure_of(review_package(folders, package)), HasSubstr("are gone or changed"));
    EXPECT_THAT(failure_of(enable_plugin(folders, "demo", copy.files, {})),
                HasSubstr("since they were looked at"));
    ASSERT_OK(enable_plugin(folders, "demo", edited.hash, {}));
    EXPECT_EQ(read_approved_package(folders, "demo").value().script(), "edited");

    ASSERT_OK(remove("demo"));
    EXPECT_EQ(failure_of(enable_plugin(folders, "demo", edited.hash, {})), "no such plugin");
}

TEST_F(InstalledPlugins, AFailedWriteOfTheStatePutsTheOldFilesBack) {
    run("demo");
    ASSERT_OK(change_plugins_state(folders, [](State& state) -> Result<> {
        state.plugins["large"].approved = std::string(5000, 'x');
        return {};
    }));
    const test::FullDisk full;
    EXPECT_THAT(failure_of(install(plugin_files("demo", "2.0.0"))),
                StartsWith("saving the plugins' state: "));
    EXPECT_THAT(failure_of(install(plugin_files("new"))), StartsWith("saving the plugins' state: "));
    EXPECT_EQ(read_approved_package(folders, "demo").value().manifest.version, "1.0.0");
    EXPECT_THAT(names_in(folders.plugins),
                ElementsAre(".state.lock", ".state.turn", "demo", "state.json", "state.json.copy"));
}

TEST_F(InstalledPlugins, ABrokenStateCostsNoFilesAndALaterOneIsNeverTouched) {
    run("demo");
    for (const std::string later :
         {R"({"format": 2})", R"({"plugins": {"demo": {"permissions": ["new"]}}})"}) {
        write("plugins/state.json", later);
        EXPECT_THAT(failure_of(remove("demo")), HasSubstr("written by a later version"));
        EXPECT_EQ(text_of("plugins/state.json"), later);
    }
    write("plugins/state.json", "{");
    write("plugins/state.json.copy", "{");
    std::vector<std::string> cleared;
    folders.partitions = {[&](const std::string& id) { return cleared.push_back(id), Result<>(); },
                          [] {
                              return std::vector<std::string>{"demo", "orphan", "../x"};
                          }};
    startup_plugin_sweep(folders, forget_nothing);
    EXPECT_EQ(text_of("plugins/state.json.broken"), "{");
    EXPECT_EQ(list_plugins(folders).value().at(0).manifest.version, "1.0.0");
    EXPECT_THAT(cleared, ElementsAre("orphan"));
}

TEST_F(InstalledPlugins, ACopyOfTheStateThatFellBehindIsRenewedBeforeItIsNeeded) {
    const PluginCopy copy = run("demo");
    ASSERT_OK(store(copy).set("a", "1"));
    // Nothing, as after an earlier version, and a removal that was killed before the state had it.
    for (const std::string_view behind : {"", R"({"leaving": {"demo": {}}})"}) {
        write("plugins/state.json.copy", behind);
        startup_plugin_sweep(folders, forget_nothing);
        write("plugins/state.json", "{");
        startup_plugin_sweep(folders, forget_nothing);
        EXPECT_EQ(store(copy).get("a"), "1");
    }
}

TEST_F(InstalledPlugins, ANameThatIsNoIdNeverBecomesAPath) {
    ASSERT_OK(store(run("demo")).set("a", "1"));
    write("plugins/.removed--1f/x", "");
    write("plugins/.removed-..-1f/x", "");
    ASSERT_OK(change_plugins_state(folders, [](State& state) -> Result<> {
        state.leaving = {{"../plugins", {}}, {"", {}}};
        return {};
    }));
    ASSERT_OK(finish_leaving(folders, ""));
    ASSERT_OK(finish_leaving(folders, "../plugins"));
    EXPECT_EQ(failure_of(remove("..")), "not a plugin id: ..");
    EXPECT_TRUE(list_plugins(folders).value().at(0).enabled);
    EXPECT_EQ(text_of("plugin-data/demo/storage.json"), R"({"a":"1"})");
}

TEST_F(InstalledPlugins, ARemovalThatCannotFinishBlocksTheIdUntilItCan) {
    ASSERT_OK(store(run("demo")).set("a", "1"));
    ASSERT_OK(store(run("demo-two")).set("a", "2"));
    folders.partitions.clear = [](const std::string&) { return fail("in use"); };
    ASSERT_OK(remove("demo"));
    EXPECT_EQ(failure_of(install(plugin_files("demo"))),
              "what the removed plugin demo kept is not deleted yet: in use");
    folders.partitions = {};
    EXPECT_EQ(store(run("demo")).get("a"), std::nullopt);
    EXPECT_THAT(names_in(folders.data), ElementsAre("demo-two"));
    EXPECT_TRUE(read_plugins_state(folders).value().leaving.empty());
}

TEST_F(InstalledPlugins, AHeldLockFailsTheWritersOfAnotherPlayerAndDelaysNoLookUp) {
    const PluginCopy copy = run("demo");
    const PluginFolders other = plugin_folders(home.path());
    const auto disable = [&] { return disable_plugin(other, "demo"); };
    std::future<Result<Record>> found;
    {
        const PluginStore held = store(copy);
        const auto begin = platform::Clock::now();
        found = std::async(std::launch::async, [&] { return find_plugin_record(folders, "demo"); });
        auto disabled = std::async(std::launch::async, disable);
        auto again = std::async(std::launch::async, disable);
        EXPECT_TRUE(test::eventually([&] { return other.mutexes->state.queue_length() == 2; }));
        write("plugins/demo/main.js", "changed");  // so the list would rather see what the holder makes of it
        EXPECT_FALSE(list_plugins(other).value().at(0).approved);
        EXPECT_EQ(disabled.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
        for (auto* change : {&disabled, &again}) {
            EXPECT_EQ(failure_of(change->get()), R"(plugin-failure:{"kind":"locked"})");
        }
        EXPECT_LT(platform::Clock::now() - begin, std::chrono::seconds(8));  // not 5 s each
        EXPECT_EQ(found.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    }
    ASSERT_OK(found.get());
    ASSERT_OK(disable());

    write("other/plugins", "no folder");
    EXPECT_EQ(failure_of(disable_plugin(plugin_folders(home / "other"), "demo")),
              R"(plugin-failure:{"kind":"unwritable"})");
}

TEST_F(InstalledPlugins, APluginsNextCallNeverOvertakesTheViewer) {
    const PluginCopy copy = run("demo");
    std::optional<PluginStore> held = store(copy);
    const std::jthread viewer([&] { EXPECT_TRUE(disable_plugin(folders, "demo")); });
    EXPECT_TRUE(test::eventually([&] { return folders.mutexes->state.queue_length() == 2; }));
    held.reset();
    EXPECT_EQ(failure_of(PluginStore::open(folders, copy, StoreKind::local)), "the plugin demo is not on");
}

TEST_F(InstalledPlugins, APluginThatFloodsItsStoreLeavesOtherWindowsTheirTurn) {
    const PluginCopy copy = run("demo");
    const std::jthread flood([&, window = plugin_folders(home.path())](const std::stop_token& end) {
        while (!end.stop_requested()) {
            const auto held = PluginStore::open(window, copy, StoreKind::local);
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
    });
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(
            test::eventually([&] { return platform::FileLock::is_held(folders.plugins / ".state.lock"); }));
        EXPECT_TRUE(set_plugin_level(folders, "demo", PluginLevel::process));
    }
}

TEST_F(InstalledPlugins, StoresKeepToTheirLimits) {
    const PluginCopy copy = run("demo");
    EXPECT_EQ(failure_of(PluginStore::open(folders, copy, StoreKind::synced)),
              R"(the plugin demo has no permission "storage.synced")");
    ASSERT_OK(set_optional_permission(folders, "demo", storage_synced, true));

    JsonObject tombstones;
    for (int i = 0; i < 256; ++i) tombstones.append(fmt::format("gone{}", i), JsonArray{Json(), 1000 - i});
    write("plugin-data/demo/synced.json", write_json(tombstones));
    {
        PluginStore synced = store(copy, StoreKind::synced);
        ASSERT_OK(synced.set("a", std::string(65535, 'x')));
        ASSERT_OK(synced.set("a", std::string(65535, 'y')));
        EXPECT_EQ(failure_of(synced.set("b", "")), "the plugin's store is full: it holds 64 KiB");
        EXPECT_THAT(failure_of(synced.set("a\tb", "")), StartsWith("a name in a store has 1 to 128 bytes"));
        ASSERT_OK(synced.remove("a"));
        EXPECT_TRUE(synced.live_entries().empty());
    }
    EXPECT_THAT(
        text_of("plugin-data/demo/synced.json"),
        AllOf(StartsWith(R"({"a":{"value":null,"at":1)"), HasSubstr("gone254"), Not(HasSubstr("gone255"))));

    JsonObject crowd;
    for (int i = 0; i < 4096; ++i) crowd.append(std::to_string(i), "");
    write("plugin-data/demo/storage.json", write_json(crowd));
    ASSERT_OK(store(copy).set("7", "again"));
    EXPECT_EQ(failure_of(store(copy).set("new", "")), "the plugin's store is full: it holds 4096 names");

    write("plugin-data/demo/storage.json", R"({"a":1})");
    EXPECT_EQ(store(copy).get("a"), std::nullopt);
    EXPECT_EQ(text_of("plugin-data/demo/storage.json.broken"), R"({"a":1})");
}

TEST_F(InstalledPlugins, SecretsLieInTheKeyringAndGoWithThePlugin) {
    if (test::rerun_with_keyring()) return;
    const PluginCopy copy = run("demo");
    const std::string service = secret_service("demo", find_plugin_record(folders, "demo").value().vault);
    for (int i = 0; i < 16; ++i) ASSERT_OK(set_plugin_secret(folders, copy, std::to_string(i), "hush"));
    EXPECT_EQ(failure_of(set_plugin_secret(folders, copy, "more", "")),
              "no more than 16 secrets for a plugin");
    EXPECT_EQ(failure_of(get_plugin_secret(folders, copy, "../x")), "not a secret's name: ../x");
    EXPECT_EQ(get_plugin_secret(folders, copy, "3").value(), "hush");
    EXPECT_EQ(get_plugin_secret(folders, run("other"), "3").value(), std::nullopt);
    EXPECT_THAT(text_of("plugins/state.json"), Not(HasSubstr("hush")));

    ASSERT_OK(remove_plugin_secret(folders, copy, "3"));
    EXPECT_EQ(home::read_stored_secret(service, "3").value(), std::nullopt);
    {
        const test::TemporaryVariable guest("QV_GUEST_DIR", home.path().native());
        EXPECT_FALSE(set_plugin_secret(folders, copy, "3", "hush"));
        ASSERT_OK(remove_plugin_secret(folders, copy, "15"));
    }
    EXPECT_EQ(find_plugin_record(folders, "demo").value().secrets.size(), 15u);

    {
        const test::TemporaryVariable guest("QV_GUEST_DIR", home.path().native());
        ASSERT_OK(remove("demo"));
        ASSERT_OK(install(plugin_files("demo")));
    }
    EXPECT_EQ(home::read_stored_secret(service, "15").value(), std::nullopt);
}

TEST_F(InstalledPlugins, ALockedKeyringAsksTheViewerWhoRemovesAPluginButNobodyAtAStart) {
    if (test::rerun_with_keyring()) return;
    ASSERT_OK(set_plugin_secret(folders, run("demo"), "session", "hush"));
    test::lock_keyring();
    {
        const auto declining = test::user_at_keyring("Escape");
        ASSERT_OK(remove("demo"));
        EXPECT_EQ(failure_of(install(plugin_files("demo"))),
                  "what the removed plugin demo kept is not deleted yet: the keyring is locked");
    }
    startup_plugin_sweep(folders, forget_nothing);
    auto swept =
        std::async(std::launch::async, [&] { return finish_leaving(folders, "demo", LockedKeyring::leave); });
    EXPECT_EQ(swept.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    const auto unlocking = test::user_at_keyring("p a s s w o r d Return");
    EXPECT_FALSE(swept.get());
    ASSERT_OK(install(plugin_files("demo")));
}

TEST_F(InstalledPlugins, APluginWhoseSecretFoundNoKeyringCanBeInstalledAgain) {
    test::run_in_fresh_process([&] {
        const test::TemporaryVariable no_bus("DBUS_SESSION_BUS_ADDRESS", "unix:path=/none");
        EXPECT_FALSE(set_plugin_secret(folders, run("demo"), "session", "hush"));
        ASSERT_OK(remove("demo"));
        ASSERT_OK(install(plugin_files("demo")));
    });
}

TEST_F(InstalledPlugins, APluginThatWaitsForTheKeyringHoldsUpNobodyElse) {
    run("demo");
    run("other");
    std::future<void> viewer;
    const std::scoped_lock waiting(folders.mutexes->keyring("demo"));
    viewer = std::async(std::launch::async, [&] {
        EXPECT_TRUE(remove("other"));
        EXPECT_TRUE(install(plugin_files("demo", "2.0.0", asks)));
    });
    EXPECT_EQ(viewer.wait_for(std::chrono::seconds(10)), std::future_status::ready);
}

TEST_F(InstalledPlugins, ARemovalThatWaitsForTheKeyringLetsThePlayerClose) {
    struct ClosingPlayer : host::EventSink {
        void emit(std::string_view /*module*/, std::string_view /*event*/, Json /*payload*/) override {}
        std::stop_token closing_token() override { return closing.get_token(); }
        std::stop_source closing;
    };
    run("demo");
    const auto player = std::make_shared<ClosingPlayer>();
    host::set_event_sink(player);
    std::unique_lock waiting(folders.mutexes->keyring("demo"));
    auto removed = std::async(std::launch::async, [&] { return remove("demo"); });
    EXPECT_TRUE(test::eventually([&] { return folders.mutexes->keyring("demo").queue_length() == 2; }));
    player->closing.request_stop();
    EXPECT_EQ(removed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_TRUE(read_plugins_state(folders).value().leaving.contains("demo"));
    auto installed = std::async(std::launch::async, [&] { return install(plugin_files("demo")); });
    EXPECT_EQ(installed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_EQ(failure_of(installed.get()),
              "what the removed plugin demo kept is not deleted yet: the player closes");
    host::set_event_sink(nullptr);

    waiting.unlock();
    ASSERT_OK(removed.get());
    ASSERT_OK(finish_leaving(folders, "demo"));
    EXPECT_THAT(names_in(folders.plugins),
                ElementsAre(".state.lock", ".state.turn", "state.json", "state.json.copy"));
}

TEST_F(InstalledPlugins, ADevelopersFolderRunsAsItIsUntilAFileReplacesIt) {
    const auto files = plugin_files(
        "demo", "1.0.0", R"("hosts": ["http://localhost:3000"], "permissions": [{"name": "net"}])");
    for (const auto& [name, content] : files) write("work/" + name, content);
    const std::string link =
        write_json(JsonObject{{"id", "demo"}, {"path", (home / "work").native()}, {"build", "7"}});
    write("app.quorvane2/plugins-dev/demo.json", link);
    write("app.quorvane2/plugins-dev/misnamed.json", link);
    const test::TemporaryVariable roaming("APPDATA", home.path().native());
    ASSERT_EQ(list_developer_links(folders).value().size(), 1u);

    EXPECT_EQ(failure_of(link_developer_folder(folders, home / "work", LinkExpectation{"other"})),
              "the folder now holds the plugin demo, not other");
    EXPECT_THAT(link_developer_folder(folders, home / "work", LinkExpectation{"demo"}).value().fetch,
                ElementsAre("http://localhost:3000/*"));
    EXPECT_EQ(list_developer_links(folders).value().at(0).known, "on");
    write("work/main.js", "edited");
    const std::string digest = files_digest_hex(read_approved_package(folders, "demo").value().files);
    EXPECT_EQ(find_plugin_record(folders, "demo").value().approved, digest);

    EXPECT_FALSE(install(plugin_files("demo")).value().enabled);
    EXPECT_THAT(failure_of(link_developer_folder(folders, home / "work")),
                HasSubstr("is installed: remove it"));
    ASSERT_OK(remove("demo"));
    EXPECT_EQ(text_of("work/main.js"), "edited");

    const test::TemporaryVariable no_roaming("APPDATA", std::nullopt);
    const fs::path before = fs::current_path();
    fs::current_path(home.path());
    EXPECT_TRUE(list_developer_links(folders).value().empty());
    fs::current_path(before);
}

TEST_F(InstalledPlugins, WhatIsOfferedOnASilentDiskIsGivenUp) {
    test::run_in_fresh_process([this] {
        const test::TemporaryVariable offered("QVUI_PLUGIN_DEV_DIR", (home / "links").native());
        for (const std::string path : {"here", "share/one", "share/two", "share/three"}) {
            const std::string id = fs::path(path).filename();
            fs::create_directories(home / path);
            write("links/" + id + ".json",
                  write_json(JsonObject{{"id", id}, {"path", (home / path).native()}, {"build", "7"}}));
        }
        for (const auto& [name, content] : plugin_files("demo")) write("share/" + name, content);
        test::SilentDisk share(home / "share");
        share.fall_silent();
        const std::string silence = "the disk does not answer";
        const std::future<void> answers[] = {
            std::async(std::launch::async,
                       [&] { EXPECT_EQ(list_developer_links(folders).value().at(0).id, "here"); }),
            std::async(
                std::launch::async,
                [&] { EXPECT_EQ(failure_of(link_developer_folder(folders, home / "share")), silence); }),
            std::async(std::launch::async,
                       [&] { EXPECT_EQ(failure_of(review_package(folders, home / "share")), silence); })};
        const auto deadline = std::chrono::system_clock::now() + std::chrono::seconds(20);
        for (const auto& answer : answers) EXPECT_EQ(answer.wait_until(deadline), std::future_status::ready);
        share.answer();
    });
}

TEST_F(InstalledPlugins, ADevelopersFolderOnASilentDiskHoldsUpOthersForSecondsOnly) {
    test::run_in_fresh_process([this] {
        const PluginCopy other = run("other");
        for (const auto& [name, content] : plugin_files("demo")) write("share/" + name, content);
        ASSERT_OK(link_developer_folder(folders, home / "share"));
        test::SilentDisk share(home / "share");
        share.fall_silent();
        auto done = std::async(std::launch::async, [&] {
            EXPECT_EQ(list_plugins(folders).value().at(0).error, "the disk does not answer");
            EXPECT_OK(store(other).set("a", "1"));
            EXPECT_OK(disable_plugin(folders, "demo"));
        });
        EXPECT_EQ(done.wait_for(std::chrono::seconds(40)), std::future_status::ready);
        share.answer();
    });
}

// Returns when an entry of this name comes or goes in the watched folder, or after 0.2 s.
void await_move(int watch, std::string_view name) {
    alignas(inotify_event) std::array<char, 4096> events;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
    pollfd news = {watch, POLLIN, 0};
    while (::poll(&news, 1, 200) > 0 && std::chrono::steady_clock::now() < deadline) {
        const ssize_t length = ::read(watch, events.data(), events.size());
        for (ssize_t at = 0; at < length;) {
            const auto& event = *std::launder(reinterpret_cast<const inotify_event*>(events.data() + at));
            if (event.name == name) return;
            at += static_cast<ssize_t>(sizeof event) + event.len;
        }
    }
}

// Goes round: nothing, installed, updated, nothing. The delay of the kill follows the length of each step. In
// every second round it comes as soon as a folder is moved: chance seldom hits the moment before the state is
// written.
TEST_F(InstalledPlugins, AKillLeavesThePluginAsItWasOrAsItShouldBe) {
    const std::array<std::string, 3> versions = {"", "1.0.0", "2.0.0"};
    const std::array<PermissionChoices, 3> choices = {{{}, {.give = {toast}}, {.give = {storage_synced}}}};
    const std::array<std::vector<Permission>, 3> grants = {
        {{}, {net, storage, secrets, toast}, {net, storage, secrets, storage_synced, toast}}};
    // Not a fork: that would lack the threads which this process has by then, and wait for them for ever.
    if (const std::string part = test::played_part(); !part.empty()) {
        const std::size_t next = part.front() - '0';
        folders = plugin_folders(part.substr(2));
        test::say("begins");
        const bool done =
            next == 0 ? remove("demo").has_value()
                      : install(plugin_files("demo", versions[next], asks), choices[next]).has_value();
        ::_exit(done ? 0 : 1);
    }

    std::array<double, 3> max_delay_us = {5000, 5000, 5000};
    std::mt19937 random(std::random_device{}());
    int half_done = 0;

    std::size_t stage = 0;
    for (int round = 0; round < 200; ++round) {
        const std::size_t next = (stage + 1) % 3;
        const bool awaits_move = round % 2 == 1;
        const platform::Descriptor watch(::inotify_init1(IN_CLOEXEC));
        if (awaits_move)
            ::inotify_add_watch(watch.get(), folders.plugins.c_str(), IN_MOVED_FROM | IN_MOVED_TO);
        test::SecondProcess player(fmt::format("{} {}", next, home.path().native()));
        ASSERT_EQ(player.heard(), "begins");
        if (awaits_move) {
            await_move(watch.get(), "demo");
        } else {
            const double delay = std::uniform_real_distribution(0.0, max_delay_us[next])(random);
            std::this_thread::sleep_for(std::chrono::duration<double, std::micro>(delay));
        }
        player.process().kill();
        const int exit_code = player.process().wait();
        const bool was_killed = exit_code == 128 + SIGKILL;
        ASSERT_TRUE(was_killed || exit_code == 0);
        if (!awaits_move) max_delay_us[next] *= was_killed ? 1.05 : 0.8;
        if (!list_removed_entries(folders.plugins).empty()) ++half_done;

        startup_plugin_sweep(folders, forget_nothing);
        const auto list = list_plugins(folders).value();
        ASSERT_LE(list.size(), 1u);
        ASSERT_TRUE(list.empty() || list[0].enabled) << list[0].error.value_or("not approved");
        const std::string version = list.empty() ? "" : list[0].manifest.version;
        if (version == versions[next]) stage = next;
        ASSERT_EQ(version, versions[stage]);
        ASSERT_TRUE(was_killed || stage == next);

        ASSERT_OK(finish_leaving(folders, "demo"));
        auto names = names_in(folders.plugins);
        names.erase("state.json");
        names.erase("state.json.copy");
        if (stage == 0) {
            ASSERT_THAT(names, ElementsAre(".state.lock", ".state.turn"));
            ASSERT_FALSE(platform::path_exists(folders.data / "demo"));
            continue;
        }
        ASSERT_THAT(names, ElementsAre(".state.lock", ".state.turn", "demo"));
        ASSERT_EQ(list[0].record.permissions, grants[stage]);
        PluginStore kept = store(copy_of(list[0]));
        if (stage == 1 && !kept.get("a")) {
            ASSERT_OK(kept.set("a", "1"));
        }
        ASSERT_EQ(kept.get("a"), "1");
    }
    EXPECT_GT(half_done, 0) << "no kill fell between a move and its recovery";
    fmt::print("{} of 200 kills left a change half done\n", half_done);
}

}  // namespace
}  // namespace qv::plugins
