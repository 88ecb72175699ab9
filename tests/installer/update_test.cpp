// Installing, updating from a folder and uninstalling, also when something is wrong or in the way.
#include <chrono>
#include <thread>

#include "tests/installer/stand_in.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"

namespace qv::installer {
namespace {

using platform::path_exists;
using platform::UpdatePackage;
using test::failure_of;
using testing::HasSubstr;

class Updating : public StandIn {
protected:
    void begin_with_version_1() {
        publish({"1.0.0", "2.0.0"});
        ASSERT_OK(install_version("1.0.0"));
    }

    void expect_finished_as(const std::string& version) const {
        EXPECT_TRUE(is_wholly(version)) << log();
        EXPECT_EQ(text_of(copy.helper()), package_of(version).files.at("Update.exe").content);
        EXPECT_EQ(read_archive(load_archive(copy.installed_package()).value()).value().manifest.version,
                  version);
        for (const auto& left : {copy.staging(), copy.packages(), copy.waiting_note()})
            EXPECT_FALSE(path_exists(left)) << left;
    }
};

TEST_F(Updating, DeltasLeadThroughALifeThatLeavesTheDataAlone) {
    publish({"1.0.0", "2.0.0", "3.0.0"});
    ASSERT_OK(install_version("1.0.0", CopyKind::portable));
    ASSERT_OK(write_files({{"settings", {"mine"}}}, copy.root() / "Quorvane2-data"));
    ASSERT_OK(platform::rename_path(published("3.0.0", "full"), folder / "hidden"));
    ASSERT_OK(download());
    EXPECT_EQ(apply(), 0);
    expect_finished_as("3.0.0");
    EXPECT_TRUE(copy.is_portable());
    EXPECT_EQ(failure_of(download()), "nothing newer");

    // What was rebuilt from deltas is the base of the next one.
    ASSERT_OK(platform::rename_path(folder / "hidden", published("3.0.0", "full")));
    publish({"4.0.0"});
    ASSERT_OK(platform::remove_file(published("4.0.0", "full")));
    ASSERT_OK(download());
    EXPECT_EQ(apply(), 0);
    EXPECT_EQ(copy.manifest().value().notes, "new in 4.0.0");

    ASSERT_OK(uninstall(copy));
    EXPECT_EQ(read_files(copy.root()).value(), (PackedFiles{{"Quorvane2-data/settings", {"mine"}}}));
    EXPECT_EQ(text_of(starts),
              "1.0.0 --installer-after-install 1.0.0\n"
              "1.0.0 --installer-before-update 1.0.0\n"
              "3.0.0 --installer-after-update 3.0.0\n"
              "3.0.0 --installer-before-update 3.0.0\n"
              "4.0.0 --installer-after-update 4.0.0\n"
              "4.0.0 --installer-before-uninstall 4.0.0\n");
}

TEST_F(Updating, FullPackageFollowsWhenTheDeltasFail) {
    publish({"1.0.0", "2.0.0", "3.0.0"});
    // Another base, and a delta that is not the feed's.
    for (const auto& file : {copy.installed_package(), published("3.0.0", "delta")}) {
        ASSERT_OK(install_version("1.0.0"));
        ASSERT_OK(platform::replace_file(file, compress(noise(200'000), Compression::fast).value()));
        ASSERT_OK(download());
        EXPECT_EQ(apply(), 0);
        expect_finished_as("3.0.0");
    }
}

TEST_F(Updating, PackageThatIsNotTiedToTheFeedIsRefused) {
    begin_with_version_1();
    const std::string sound_feed = text_of(feed);
    const std::pair<std::function<void(UpdatePackage&)>, const char*> cases[] = {
        {[](auto& entry) { entry.sha256[0] ^= 1; }, "does not match the feed"},
        {[](auto& entry) { entry.sha256 = "", entry.sha1[0] ^= 1; }, "does not match the feed"},
        {[](auto& entry) { ++entry.size; }, "does not match the feed"},
        {[](auto& entry) { entry.sha256 = entry.sha1 = "", entry.size = 0; }, "the feed has no digest for"},
        {[](auto& entry) { entry.file_name.insert(0, "../releases/"); }, "outside its folder"},
        {[](auto& entry) { entry.package_id = "Other"; }, "the feed lists another package: Other"},
        {[](auto& entry) { entry.version = "0." + entry.version.substr(0, 3); }, "nothing newer"}};
    for (const auto& [change, failure] : cases) {
        change_feed(change);
        EXPECT_THAT(failure_of(download()), HasSubstr(failure));
        EXPECT_FALSE(path_exists(copy.waiting_note()));
        ASSERT_OK(platform::replace_file(feed, sound_feed));
    }
    change_feed([](auto& entry) { entry.sha256 = "", entry.size = 0; });
    EXPECT_OK(download());
    EXPECT_FALSE(platform::Updater::open("updates.example/win-x64", copy));
}

TEST_F(Updating, HelperChecksThePackageItself) {
    begin_with_version_1();
    const auto refused = [&](const std::string& reason) {
        EXPECT_EQ(apply(), 1);
        EXPECT_THAT(log(), HasSubstr(reason));
        expect_finished_as("1.0.0");
    };
    ASSERT_OK(download());
    const auto file = copy.packages() / copy.waiting_update().value().file_name;
    ASSERT_OK(platform::append_to_file(file, "x"));
    refused("updater ERROR not updated: StandIn-2.0.0-full.qvpkg does not match the feed");

    const auto offer = [&](const platform::PackageManifest& manifest, const std::string& as_version) {
        auto files = package_of(manifest.version).files;
        files["manifest.json"] = {platform::write_package_manifest(manifest)};
        ASSERT_OK(platform::create_folders(copy.packages()));
        ASSERT_OK(
            platform::replace_file(file, compress(write_archive(files).value(), Compression::fast).value()));
        ASSERT_OK(
            copy.set_waiting_update(platform::describe_package_file({.version = as_version}, file).value()));
    };
    offer({"StandIn", "2.0.0", "beta", "program"}, "2.0.0");
    refused("another channel: beta");
    offer({"Other", "2.0.0", "stable", "program"}, "2.0.0");
    refused("another package: Other");
    offer({"StandIn", "0.9.0", "stable", "program"}, "2.0.0");
    refused("another version: 0.9.0");
    offer({"StandIn", "0.9.0", "stable", "program"}, "0.9.0");
    refused("not newer than 1.0.0");
}

TEST_F(Updating, VersionThatThisSystemCannotLoadReplacesNothing) {
    publish({"1.0.0"});
    ASSERT_OK(install_version("1.0.0"));
    const std::tuple<const char*, std::string, const char*, const char*> cases[] = {
        {"2.0.0", "libc.so.6", "libq.so.6", "would not start: this system lacks libq.so.6"},
        {"3.0.0", "GLIBC_2.", "GLIBC_9.", "would not start: a library of this system is too old"}};
    for (const auto& [version, needed, instead, failure] : cases) {
        auto package = package_of(version);
        std::string& program = package.files["program"].content = text_of("/bin/true");
        program.replace(program.find(needed), needed.size(), instead);
        publish(package);
        ASSERT_OK(download());
        EXPECT_EQ(apply(), 1);
        EXPECT_THAT(log(), HasSubstr(failure));
        EXPECT_THAT(failure_of(install_version(version)), HasSubstr(failure));
        expect_finished_as("1.0.0");

        // It is not downloaded again before a library has come or gone.
        EXPECT_THAT(failure_of(download()), HasSubstr(failure));
        std::filesystem::last_write_time(
            copy.refusal_note(),
            std::filesystem::last_write_time("/etc/ld.so.cache") - std::chrono::seconds(1));
        ASSERT_OK(download());
        ASSERT_OK(platform::remove_file(copy.waiting_note()));
    }
}

TEST_F(Updating, OneHelperWaitsForThePlayerAndStartsItAgain) {
    begin_with_version_1();
    ASSERT_OK(download());
    const auto player =
        platform::start_program({.program = "/bin/sleep", .arguments = {"600"}}).value().process;
    const std::vector<std::string> options{"--after", std::to_string(player.id()), "--restart"};
    const auto first = start_helper(options);
    ASSERT_TRUE(test::eventually([&] { return platform::FileLock::is_held(copy.helper_lock()); }));
    EXPECT_EQ(start_helper(options).wait(), 1);
    EXPECT_THAT(log(), HasSubstr("another helper is at work"));
    EXPECT_TRUE(is_wholly("1.0.0"));

    player.kill();
    EXPECT_EQ(first.wait(), 0);
    EXPECT_TRUE(
        test::eventually([&] { return text_of(starts).ends_with("after-update 2.0.0\n2.0.0 updated\n"); }));
}

TEST_F(Updating, OpenWindowKeepsItsFiles) {
    begin_with_version_1();
    ASSERT_OK(download());
    {
        const auto window = platform::FileLock::shared(copy.running_lock()).value();
        EXPECT_EQ(start_helper({"--restart"}).wait(), 1);
        EXPECT_TRUE(test::eventually([&] { return text_of(starts).ends_with("\n1.0.0 unchanged\n"); }));
        EXPECT_EQ(failure_of(uninstall(copy)), "a window of this copy is still open");
        EXPECT_EQ(failure_of(install_version("2.0.0")), "a window of this copy is still open");
        EXPECT_TRUE(is_wholly("1.0.0"));
    }
    EXPECT_EQ(apply(), 0);
    expect_finished_as("2.0.0");
}

TEST_F(Updating, NothingIsInstalledOverTheViewersOwnFolder) {
    publish({"1.0.0"});
    for (const std::string name : {"current", ".updater", ".portable", "Update.exe"}) {
        const PackedFiles mine{{name + "/mine", {"mine"}}};
        ASSERT_OK(write_files(mine, copy.root()));
        EXPECT_THAT(failure_of(install_version("1.0.0")), HasSubstr(name + " is in the way"));
        EXPECT_EQ(read_files(copy.root()).value(), mine);
        ASSERT_OK(platform::remove_tree(copy.root()));
    }
}

TEST_F(Updating, ACopyDoesNotBecomePortable) {
    publish({"1.0.0"});
    ASSERT_OK(install_version("1.0.0"));
    EXPECT_THAT(failure_of(install_version("1.0.0", CopyKind::portable)), HasSubstr("lose its settings"));
    EXPECT_FALSE(copy.is_portable());
}

TEST_F(Updating, InstallationThatEndedHalfwayIsRepeatedAndKeepsNoOtherCopy) {
    publish({"1.0.0"});
    ASSERT_OK(write_files({{".updater/helper.lock", {}}}, copy.root()));
    ASSERT_OK(platform::create_folder(copy.first_run_marker()));  // in the way once the program is in place
    EXPECT_FALSE(install_version("1.0.0"));
    EXPECT_TRUE(is_wholly("1.0.0"));
    ASSERT_OK(platform::remove_empty_folder(copy.first_run_marker()));
    ASSERT_OK(install_version("1.0.0"));
    expect_finished_as("1.0.0");
    EXPECT_FALSE(path_exists(copy.root() / "kept"));
}

TEST_F(Updating, WhatTheViewerPutsBesideOrIntoTheCopySurvives) {
    begin_with_version_1();
    const PackedFile mine{"mine"};
    ASSERT_OK(write_files({{"mine", mine}}, copy.root() / "packages"));
    ASSERT_OK(platform::link_path(copy.root() / "packages", copy.current() / "link"));
    ASSERT_OK(platform::link_path(copy.root() / "packages", copy.staging()));
    ASSERT_OK(platform::create_file(copy.current() / "film.mkv", "mine"));
    ASSERT_OK(download());
    EXPECT_EQ(apply(), 0);
    expect_finished_as("2.0.0");
    ASSERT_OK(write_files({{"season/film.mkv", mine}}, copy.current() / "films"));
    ASSERT_OK(uninstall(copy));
    EXPECT_EQ(read_files(copy.root()).value(), (PackedFiles{{"packages/mine", mine},
                                                            {"kept/film.mkv", mine},
                                                            {"kept/link/mine", mine},
                                                            {"kept-2/films/season/film.mkv", mine}}));
}

TEST_F(Updating, WhatCannotBeMovedIsKeptWithTheWholeFormerVersion) {
    RUN_IN_OWN_NETWORK();
    begin_with_version_1();
    const auto films = copy.current() / "films";
    test::configure_network(
        fmt::format("mkdir {0}; mount -t tmpfs tmpfs {0}; echo film >{0}/film.mkv", films.native()));
    ASSERT_OK(download());
    EXPECT_EQ(apply(), 0);
    expect_finished_as("2.0.0");
    EXPECT_EQ(text_of(copy.root() / "kept/films/film.mkv"), "film\n");

    // Nobody can tell any more which files are the program's.
    ASSERT_OK(platform::create_file(copy.current() / "film.mkv", "another"));
    ASSERT_OK(platform::remove_file(copy.installed_package()));
    ASSERT_OK(uninstall(copy));
    EXPECT_EQ(text_of(copy.root() / "kept/films/film.mkv"), "film\n");
    EXPECT_EQ(text_of(copy.root() / "kept-2/film.mkv"), "another");
    EXPECT_FALSE(path_exists(copy.current()) || path_exists(copy.state()));
    test::configure_network("umount " + (copy.root() / "kept/films").native());
}

TEST_F(Updating, PlayerThatWorkedInItsOwnFolderStartsAgainInTheNewOne) {
    publish({"1.0.0"});
    ASSERT_OK(install_version("1.0.0"));
    auto next = package_of("2.0.0");
    next.files["program"].content +=
        fmt::format("[ -n \"$1\" ] || cat resources/marker >>{}\n", starts.native());
    next.files["resources/marker"] = {"in the new folder"};
    publish(next);
    ASSERT_OK(download());
    ASSERT_OK(platform::run_program({.program = real_helper(),
                                     .arguments = {"apply", copy.root(), "--restart"},
                                     .folder = copy.current()}));
    EXPECT_TRUE(test::eventually([&] { return text_of(starts).ends_with("in the new folder"); }));
}

// As for a user who may run the copy but not change it.
TEST_F(Updating, WindowOfAReadOnlyCopyKeepsItsFilesToo) {
    RUN_IN_OWN_NETWORK();
    begin_with_version_1();
    const platform::Installation read_only(folder / "read-only");
    test::configure_network(fmt::format("mkdir {1}; mount --bind -o ro {0} {1}", copy.root().native(),
                                        read_only.root().native()));
    {
        const auto window = platform::FileLock::shared(read_only.running_lock());
        EXPECT_EQ(failure_of(uninstall(copy)), "a window of this copy is still open");
    }
    test::configure_network("umount " + read_only.root().native());
}

// Only some of its folders belong to this user.
TEST_F(Updating, NothingIsDownloadedForACopyWhoseFolderCannotChange) {
    RUN_IN_OWN_NETWORK();
    begin_with_version_1();
    test::configure_network(
        fmt::format("mount --bind {0} {0}; mount --bind {1} {1}; mount -o remount,bind,ro {0}",
                    copy.root().native(), copy.state().native()));
    EXPECT_THAT(failure_of(download()), HasSubstr("copy: Read-only file system"));
    EXPECT_FALSE(path_exists(copy.packages()));
    test::configure_network("umount -l " + copy.root().native());
}

TEST_F(Updating, FullDiskLeavesAWholeVersionAndTheUpdateFollowsLater) {
    RUN_IN_OWN_NETWORK();
    test::configure_network(
        fmt::format("mkdir {0}; mount -t tmpfs -o size=1m tmpfs {0}", copy.root().native()));
    publish({"1.0.0", "2.0.0"});
    const auto filler = copy.root() / "filler";
    int failed_downloads = 0;
    int failed_updates = 0;
    for (std::uint64_t free = 0; free < 300'000; free += 20'000) {
        ASSERT_OK(install_version("1.0.0"));
        ASSERT_OK(platform::create_file(filler,
                                        std::string(platform::free_space(copy.root()).value() - free, 'x')));
        if (!download()) {
            ++failed_downloads;
        } else if (apply() != 0) {
            ++failed_updates;
            EXPECT_TRUE(path_exists(copy.waiting_note()));
        }
        EXPECT_TRUE(is_wholly("1.0.0") || is_wholly("2.0.0")) << free;

        ASSERT_OK(platform::remove_file(filler));
        if (is_wholly("1.0.0")) {
            ASSERT_OK(download());
        }
        if (path_exists(copy.waiting_note())) {
            EXPECT_EQ(apply(), 0);
        }
        expect_finished_as("2.0.0");
    }
    EXPECT_GT(failed_downloads, 0);
    EXPECT_GT(failed_updates, 0);
}

// Eight shares of 25 kills. Each falls at random between the helper's first step and its last.
class KilledHelper : public Updating, public testing::WithParamInterface<unsigned> {};

TEST_P(KilledHelper, LeavesAWholeVersionAndTheNextOneFinishes) {
    using platform::Clock;
    begin_with_version_1();
    ASSERT_OK(download());
    std::filesystem::rename(copy.root(), folder / "before");
    const auto start_afresh = [&] {
        std::filesystem::remove_all(copy.root());
        std::filesystem::copy(folder / "before", copy.root(), std::filesystem::copy_options::recursive);
        std::filesystem::remove(starts);
        std::filesystem::remove(copy.helper_lock());
        auto helper = start_helper();
        EXPECT_TRUE(test::eventually([&] { return path_exists(copy.helper_lock()); }));
        return helper;
    };
    const auto undisturbed = start_afresh();
    const auto begun = Clock::now();
    ASSERT_TRUE(test::eventually([&] { return !path_exists(copy.waiting_note()); }));
    const auto whole_time = Clock::now() - begun;
    ASSERT_EQ(undisturbed.wait(), 0);

    std::mt19937 random(GetParam());
    for (int round = 0; round < 25; ++round) {
        const auto helper = start_afresh();
        helper.wait_before(whole_time * std::uniform_real_distribution()(random));
        helper.kill();
        helper.wait();
        ASSERT_TRUE(is_wholly("1.0.0") || is_wholly("2.0.0"));
        // A hook that was just being started has the helper's locks for a moment longer.
        ASSERT_TRUE(test::eventually([&] { return !platform::FileLock::is_held(copy.helper_lock()); }));
        if (path_exists(copy.waiting_note())) {
            ASSERT_EQ(apply(), 0) << log();
        }
        expect_finished_as("2.0.0");
        ASSERT_THAT(text_of(starts), HasSubstr("2.0.0 --installer-after-update 2.0.0\n"));
    }
}

INSTANTIATE_TEST_SUITE_P(Shares, KilledHelper, testing::Range(0u, 8u));

}  // namespace
}  // namespace qv::installer
