// The installer's other half: finds newer packages of an installed copy, fetches them, and has a helper put
// one in place after the program has ended.
//
// So far no copy on this system comes from an installer, and nothing stands behind this header. It fixes what
// the player's updates build on:
//
//     QV_TRY(auto updater, Updater::open(std::make_unique<SignedFeed>(address)));
//     QV_TRY(auto update, updater->check());
//     if (!update) return {};                                        // nothing newer
//     QV_TRY(updater->download(*update, [](int percent) { … }));
//     QV_TRY(updater->apply(update->target, AfterUpdate::start_again));
//     window.request_close();                                        // the helper waits for that
//
// Every call blocks its thread for as long as disk and network take. One thread at a time uses an Updater.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace qv::platform {

// A package as the feed lists it. The texts are the feed's own and may be empty.
struct UpdatePackage {
    std::string package_id;
    std::string version;
    std::string type;  // "Full", or "Delta": what changed since the version before
    std::string file_name;
    std::string sha1;
    std::string sha256;
    std::uint64_t size = 0;
    std::string notes_markdown;
    std::string notes_html;
};

// Where packages come from. Called on the thread that called the Updater; a failure becomes that call's own.
class UpdateSource {
public:
    virtual ~UpdateSource() = default;
    virtual Result<std::vector<UpdatePackage>> packages(const std::string& channel,
                                                        const std::string& package_id) = 0;
    // Writes the package to `to`. That path is the same at every try and is kept between runs, so that a
    // broken download can go on.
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
    static Result<std::unique_ptr<Updater>> open(std::unique_ptr<UpdateSource> source);
    // Packages that lie in a folder of this machine.
    static Result<std::unique_ptr<Updater>> open(const std::filesystem::path& folder);
    virtual ~Updater() = default;

    virtual std::string installed_version() const = 0;
    virtual std::string installed_notes() const = 0;  // plain text; "" when the package has none
    virtual std::string package_id() const = 0;
    virtual bool is_portable() const = 0;

    // The newest package, when it is newer than the installed one. Never goes back to an older version.
    virtual Result<std::optional<Update>> check() = 0;
    // Everything that the source lists.
    virtual Result<std::vector<UpdatePackage>> packages() = 0;
    // Tries the deltas first and the whole package when they fail.
    virtual Result<> download(const Update& update, const std::function<void(int percent)>& progress) = 0;

    // Starts the helper, which outlives this process, waits for its end and installs the downloaded package
    // without asking. A failure has started nothing.
    virtual Result<> apply(const UpdatePackage& package, AfterUpdate after) = 0;
};

}  // namespace qv::platform
