// A small program in place of the player, with its releases and an installed copy. It notes how it was
// started. The helper is the real one.
#pragma once

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <random>

#include "platform/files.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/updater.h"
#include "src/installer/install.h"
#include "src/installer/release.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::installer {

inline std::filesystem::path real_helper() {
    return platform::program_path().value().parent_path() / "Update.exe";
}

inline std::string text_of(const std::filesystem::path& file) {
    return platform::read_file(file).value_or("");
}

// Does not compress.
inline std::string noise(std::size_t size) {
    std::string bytes(size, '\0');
    std::ranges::generate(bytes, std::minstd_rand(size));
    return bytes;
}

class StandIn : public testing::Test {
protected:
    Package package_of(const std::string& version) const {
        Package package{.manifest = {.id = "StandIn",
                                     .version = version,
                                     .channel = "stable",
                                     .program = "program",
                                     .notes = "new in " + version}};
        package.files = {
            {"manifest.json", {platform::write_package_manifest(package.manifest)}},
            {"program",
             {fmt::format("#!/bin/sh\necho {} $* $QV_UPDATER_RESTART >>{}\n", version, starts.native()),
              true}},
            {"Update.exe",
             {fmt::format("#!/bin/sh\n# {}\nexec {} \"$@\"\n", version, real_helper().native()), true}},
            {"resources/pictures/größe", {version + noise(100'000)}},
            {"resources/only in " + version, {}}};
        return package;
    }

    void publish(const Package& package) const {
        ASSERT_OK(add_release(releases, package, key, Compression::fast));
    }
    void publish(std::initializer_list<const char*> versions) const {
        for (const char* version : versions) publish(package_of(version));
    }
    std::filesystem::path published(const std::string& version, const std::string& type) const {
        return releases / fmt::format("StandIn-{}-{}.qvpkg", version, type);
    }
    void change_feed(const std::function<void(platform::UpdatePackage&)>& change) const {
        auto entries = platform::verify_release_entries(text_of(feed), "").value();
        std::ranges::for_each(entries, change);
        ASSERT_OK(platform::replace_file(feed, platform::write_release_feed(entries)));
    }

    Result<> install_version(const std::string& version, CopyKind kind = CopyKind::per_user) const {
        return install(copy, text_of(published(version, "full")), kind);
    }
    Result<> download() const {
        QV_TRY(const auto updater, platform::Updater::open(releases, copy));
        QV_TRY(const auto update, updater->check());
        if (!update) return fail("nothing newer");
        return updater->download(*update, {});
    }
    platform::Process start_helper(std::vector<std::string> options = {}) const {
        options.insert(options.begin(), {"apply", copy.root()});
        return platform::start_program({.program = real_helper(), .arguments = options}).value().process;
    }
    int apply() const { return start_helper().wait(); }

    // Every file, and no other.
    bool is_wholly(const std::string& version) const {
        return read_files(copy.current()).value() == package_of(version).files;
    }
    std::string log() const { return text_of(folder / "data/updater.log"); }

    const test::TemporaryFolder folder;
    const test::TemporaryVariable data_folder{"QVUI_DATA_DIR", folder / "data"};
    const std::filesystem::path starts = folder / "starts";
    const std::filesystem::path releases = folder / "releases";
    const std::filesystem::path feed = releases / "releases.stable.json";
    const SigningKey key = SigningKey::create(folder / "key").value();
    const platform::Installation copy{folder / "copy"};
};

}  // namespace qv::installer
