// The installer's other half: finds newer packages of an installed copy, fetches them, and has a helper put
// one in place after the program has ended.
//
//     QV_TRY(auto updater, Updater::open(std::move(source)));      // an UpdateSource
//     QV_TRY(auto update, updater->check());
//     if (!update) return {};                                        // nothing newer
//     QV_TRY(updater->download(*update, [](int percent) { … }));
//     QV_TRY(updater->apply(update->target, AfterUpdate::start_again));
//     window.request_close();                                        // the helper waits for that
//
// Every call blocks its thread for as long as disk and network take. One thread at a time uses an Updater.
//
// The feed is in updater/release_feed.h, an installed copy's files in updater/installation.h, and what every
// start has to do in updater/start_step.h. Packages are opened only by the helper (src/installer/).
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/updater/installation.h"
#include "platform/updater/release_feed.h"

namespace qv::platform {

// Where packages come from. Called on the thread that called the Updater; a failure becomes that call's own.
class UpdateSource {
public:
    virtual ~UpdateSource() = default;
    virtual Result<std::vector<UpdatePackage>> packages(const std::string& channel,
                                                        const std::string& package_id) = 0;
    // Writes the package to `to`. That is its file name with the extension "partial", in the installation's
    // folder of packages, and is kept between runs, so that a broken download can go on.
    virtual Result<> download(const UpdatePackage& package, const std::filesystem::path& to,
                              const std::function<void(int percent)>& progress) = 0;
};

struct Update {
    UpdatePackage target;
    std::optional<UpdatePackage> base;  // what the deltas begin from
    std::vector<UpdatePackage> deltas;  // in their order; none: the whole target is fetched
};

enum class AfterUpdate { stay_closed, start_again };

class Updater {
public:
    // Fails for a copy that was built or unpacked by hand.
    static Result<std::unique_ptr<Updater>> open(std::unique_ptr<UpdateSource> source,
                                                 Result<Installation> copy = Installation::own());
    // Packages that lie in a folder of this machine, which must exist. Its feed needs no signature; entries
    // and digests are checked as everywhere.
    static Result<std::unique_ptr<Updater>> open(const std::filesystem::path& folder,
                                                 Result<Installation> copy = Installation::own());
    virtual ~Updater() = default;

    virtual std::string installed_version() const = 0;
    virtual std::string installed_notes() const = 0;  // plain text; "" when the package has none
    virtual std::string package_id() const = 0;
    virtual bool is_portable() const = 0;

    // The newest package, when it is newer than the installed one. Never goes back to an older version.
    virtual Result<std::optional<Update>> check() = 0;
    // Everything that the source lists.
    virtual Result<std::vector<UpdatePackage>> packages() = 0;
    // Tries the deltas first and the whole package when they fail. Every file is checked against its entry
    // (verify_package_file). After a success the update is waiting: the next start applies it, if nobody has.
    virtual Result<> download(const Update& update, const std::function<void(int percent)>& progress) = 0;

    // Starts the helper, which outlives this process, waits for its end and installs the downloaded package
    // without asking. A failure has started nothing. No open window loses its files: with other windows of
    // this copy open, `start_again` fails, and `stay_closed` leaves the update waiting.
    virtual Result<> apply(const UpdatePackage& package, AfterUpdate after) = 0;
};

}  // namespace qv::platform
