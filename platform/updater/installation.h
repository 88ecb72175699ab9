// The folder that the installer makes for one copy of a program.
//
//     Update.exe              the helper that updates and uninstalls it
//     .portable               in a portable copy, whose data lies here too and is never touched
//     current/                the content of the installed package, with its "manifest.json"
//     kept/, kept-2/ …        what the viewer had put into "current" before an update or the removal; the
//                             whole former "current" when something in it could not be moved
//     .updater/
//         packages/           downloads
//         waiting.json        names the downloaded package until it is wholly installed
//         refused.json        the version that this system could not install, and why
//         staging/            the next version while it is unpacked, then the former one while it is deleted
//         installed.qvpkg     the installed package, which deltas begin from
//         first-run           there from the installation until the first start
//         running.lock        shared by all windows; the helper holds it alone while it works
//         helper.lock, download.lock
//
// The folder may hold anything else as well, which is never touched.
//
// An update exchanges "staging" and "current" in one step, so "current" is a whole version at every moment.
// What a crash leaves undone before or after that is done at the next start, because "waiting.json" goes
// last.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/updater/release_feed.h"

namespace qv::platform {

// The target of all log records about installing and updating.
inline constexpr std::string_view updater_log_target = "updater";

// The helper starts the program with this, the name of a hook and the version:
// "--installer-after-update 2.0.1".
inline constexpr std::string_view hook_argument_prefix = "--installer-";

inline constexpr std::string_view helper_name = "Update.exe";
inline constexpr std::string_view manifest_name = "manifest.json";

// What a package says of itself.
struct PackageManifest {
    std::string id;
    std::string version;  // a semantic version
    std::string channel;
    std::string program;  // the name of the file to start
    std::string notes;    // may be empty
};

Result<PackageManifest> parse_package_manifest(std::string_view text);
std::string write_package_manifest(const PackageManifest& manifest);

struct RefusedVersion {
    std::string version;
    std::string reason;  // one sentence for the viewer
};

class Installation {
public:
    explicit Installation(std::filesystem::path root) : root_(std::move(root)) {}

    // The one that this program, or this helper, runs from. ErrorKind::not_found when there is none.
    static Result<Installation> own();

    const std::filesystem::path& root() const { return root_; }
    std::filesystem::path helper() const { return root_ / helper_name; }
    std::filesystem::path portable_marker() const { return root_ / ".portable"; }
    std::filesystem::path current() const { return root_ / "current"; }
    std::filesystem::path state() const { return root_ / ".updater"; }
    std::filesystem::path packages() const { return state() / "packages"; }
    std::filesystem::path waiting_note() const { return state() / "waiting.json"; }
    std::filesystem::path refusal_note() const { return state() / "refused.json"; }
    std::filesystem::path staging() const { return state() / "staging"; }
    std::filesystem::path installed_package() const { return state() / "installed.qvpkg"; }
    std::filesystem::path first_run_marker() const { return state() / "first-run"; }
    std::filesystem::path running_lock() const { return state() / "running.lock"; }
    std::filesystem::path helper_lock() const { return state() / "helper.lock"; }
    std::filesystem::path download_lock() const { return state() / "download.lock"; }

    bool is_portable() const;

    // Of the installed version.
    Result<PackageManifest> manifest() const;

    // The full package in packages() that is to be installed next. ErrorKind::not_found when there is none.
    Result<UpdatePackage> waiting_update() const;
    Result<> set_waiting_update(const UpdatePackage& package) const;

    // Why downloading that version again would be in vain. Nothing once the system's libraries have changed,
    // since the one that was missing may be there.
    std::optional<std::string> refusal_of(std::string_view version) const;
    Result<> set_refusal(const RefusedVersion& refused) const;

private:
    std::filesystem::path root_;
};

}  // namespace qv::platform
