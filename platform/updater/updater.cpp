#include "platform/updater.h"

#include <map>

#include "base/semantic_version.h"
#include "base/text.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/updater/start_step.h"

namespace qv::platform {

namespace fs = std::filesystem;

namespace {

using Progress = std::function<void(int percent)>;

class FolderSource final : public UpdateSource {
public:
    explicit FolderSource(fs::path folder) : folder_(std::move(folder)) {}

    Result<std::vector<UpdatePackage>> packages(const std::string& channel,
                                                const std::string& package_id) override {
        const auto feed = folder_ / release_feed_name(channel);
        QV_TRY(const auto body, with_context(read_file(feed, max_feed_bytes), path_text(feed)));
        return verify_release_entries(body, package_id);
    }

    Result<> download(const UpdatePackage& package, const fs::path& to, const Progress& progress) override {
        const auto from = folder_ / package.file_name;
        QV_TRY(with_context(copy_plain_file(from, to), path_text(from)));
        progress(100);
        return {};
    }

private:
    fs::path folder_;
};

// The highest full version above the installed one, with every delta up to it. Entries whose version cannot
// be read are passed over.
std::optional<Update> plan_update(const std::vector<UpdatePackage>& packages,
                                  const SemanticVersion& installed) {
    std::map<SemanticVersion, UpdatePackage> full;
    std::map<SemanticVersion, UpdatePackage> deltas;
    for (const UpdatePackage& package : packages) {
        const auto version = SemanticVersion::parse(package.version);
        if (version && package.is_full()) full.emplace(*version, package);
        if (version && package.is_delta()) deltas.emplace(*version, package);
    }
    if (full.empty() || full.rbegin()->first <= installed) return std::nullopt;
    const auto& [newest, target] = *full.rbegin();
    Update update{.target = target};
    if (!full.contains(installed) || !deltas.contains(newest)) return update;
    update.base = full.at(installed);
    for (const auto& [version, delta] : deltas) {
        if (installed < version && version <= newest) update.deltas.push_back(delta);
    }
    return update;
}

class InstalledUpdater final : public Updater {
public:
    InstalledUpdater(std::unique_ptr<UpdateSource> source, Installation copy, PackageManifest manifest)
        : source_(std::move(source)), copy_(std::move(copy)), manifest_(std::move(manifest)) {}

    std::string installed_version() const override { return manifest_.version; }
    std::string installed_notes() const override { return manifest_.notes; }
    std::string package_id() const override { return manifest_.id; }
    bool is_portable() const override { return copy_.is_portable(); }

    Result<std::optional<Update>> check() override {
        QV_TRY(const auto installed, SemanticVersion::parse(manifest_.version));
        QV_TRY(const auto listed, packages());
        return plan_update(listed, installed);
    }

    Result<std::vector<UpdatePackage>> packages() override {
        return source_->packages(manifest_.channel, manifest_.id);
    }

    Result<> download(const Update& update, const Progress& progress) override {
        QV_TRY(check_entry(update.target));
        if (auto reason = copy_.refusal_of(update.target.version)) return fail(*std::move(reason));
        // The helper could not put the new version in place, and would discard the download.
        QV_TRY(with_context(check_folder_may_change(copy_.root()), path_text(copy_.root())));
        QV_TRY(with_context(create_folders(copy_.packages()), path_text(copy_.packages())));
        QV_TRY(const auto lock,
               with_context(FileLock::try_exclusive(copy_.download_lock()), "cannot begin the download"));
        const Progress report = progress ? progress : [](int) {};
        if (const auto waiting = waiting_as(update.target);
            waiting && verify_package_file(*waiting, file_of(*waiting)))
            return {};
        if (!update.deltas.empty() && is_file(copy_.installed_package())) {
            const auto rebuilt = rebuild_from_deltas(update, report);
            if (rebuilt) return copy_.set_waiting_update(*rebuilt);
            log_warn(updater_log_target, "the deltas failed; the full package instead: {}",
                     rebuilt.error().message());
        }
        QV_TRY(fetch(update.target, report));
        return copy_.set_waiting_update(update.target);
    }

    Result<> apply(const UpdatePackage& package, AfterUpdate after) override {
        if (!waiting_as(package)) return fail(package.file_name + " has not been downloaded");
        if (after == AfterUpdate::start_again && other_windows_are_open()) {
            return fail("close the player's other windows first", ErrorKind::busy);
        }
        Command command{.program = copy_.helper(),
                        .arguments = {"apply", copy_.root(), "--after", std::to_string(process_id())},
                        .life = Life::on_its_own};
        if (after == AfterUpdate::start_again) command.arguments.emplace_back("--restart");
        QV_TRY(with_context(start_program(command), path_text(command.program)));
        return {};
    }

private:
    static Result<> check_entry(const UpdatePackage& package) {
        if (!is_plain_file_name(package.file_name)) return fail("refused to download " + package.file_name);
        return require_digest(package);
    }

    fs::path file_of(const UpdatePackage& package) const { return copy_.packages() / package.file_name; }

    // The waiting update, when it is this one. Rebuilt from deltas, it has other digests than in the feed.
    std::optional<UpdatePackage> waiting_as(const UpdatePackage& package) const {
        const auto waiting = copy_.waiting_update();
        if (!waiting || waiting->file_name != package.file_name || waiting->version != package.version)
            return std::nullopt;
        return *waiting;
    }

    // Only a file that matches its entry gets the entry's name.
    Result<> fetch(const UpdatePackage& package, const Progress& progress) {
        QV_TRY(check_entry(package));
        const auto partial = file_of(package).replace_extension("partial");
        QV_TRY(source_->download(package, partial, progress));
        if (auto verified = verify_package_file(package, partial); !verified) {
            static_cast<void>(remove_file(partial));  // if it stays, it fails this check again
            return verified;
        }
        return rename_path(partial, file_of(package));
    }

    Result<UpdatePackage> rebuild_from_deltas(const Update& update, const Progress& progress) {
        Command patch{.program = copy_.helper(),
                      .arguments = {"patch", copy_.installed_package(), file_of(update.target)}};
        const auto count = static_cast<int>(update.deltas.size());
        int fetched = 0;
        for (const UpdatePackage& delta : update.deltas) {
            QV_TRY(fetch(delta, [&](int percent) { progress((100 * fetched + percent) / count); }));
            patch.arguments.push_back(file_of(delta));
            ++fetched;
        }
        QV_TRY(const auto patched, run_program(std::move(patch)));
        if (patched.exit_code != 0) return fail(std::string(trim(patched.errors)));
        if (trim(patched.output) != update.target.version) return fail("they lead to another version");
        return describe_package_file(update.target, file_of(update.target));
    }

    std::unique_ptr<UpdateSource> source_;
    Installation copy_;
    PackageManifest manifest_;
};

}  // namespace

Result<std::unique_ptr<Updater>> Updater::open(std::unique_ptr<UpdateSource> source,
                                               Result<Installation> copy) {
    if (!copy) return fail(copy.error());
    QV_TRY(auto manifest, copy->manifest());
    return std::make_unique<InstalledUpdater>(std::move(source), *std::move(copy), std::move(manifest));
}

Result<std::unique_ptr<Updater>> Updater::open(const fs::path& folder, Result<Installation> copy) {
    if (!is_folder(folder)) return fail("the feed is neither an address nor a folder: " + path_text(folder));
    return open(std::make_unique<FolderSource>(folder), std::move(copy));
}

}  // namespace qv::platform
