#include "src/plugins/index/package_downloads.h"

#include "base/text.h"
#include "net/on_pool.h"
#include "net/race.h"
#include "platform/files.h"
#include "platform/random.h"
#include "src/plugins/disk/primitives.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

struct Identity {
    std::string id;
    std::string digest;
};

Result<Identity> identify(const std::shared_ptr<const FetchedPackage>& fetched) {
    const auto package = check_fetched_package(*fetched);
    if (!package) return fail(describe_fetch_failure(package.error()));
    return Identity{package->manifest.id, files_digest_hex(package->files)};
}

net::Task<bool> catalog_lists(std::shared_ptr<PluginCatalog> catalog, Identity plugin,
                              net::Clock::time_point deadline) {
    const auto entry = co_await net::with_deadline(deadline, catalog->find_catalog_entry(plugin.id));
    if (!entry || !*entry) co_return false;
    co_return parse_sha256_digest((*entry)->hash) == plugin.digest;
}

Result<PackageReview> save_and_review(const PluginFolders& folders, const fs::path& file, ByteView bytes) {
    // The cache folder may have been emptied since this player claimed its own.
    QV_TRY(with_context(platform::create_folders(file.parent_path()), path_text(file)));
    QV_TRY(with_context(platform::create_file(file, bytes), path_text(file)));
    QV_TRY(PackageReview review, review_package(folders, file));
    if (review.installed && review.installed->record.developer_folder()) {
        const std::string& id = review.plugin.manifest.id;
        return report_failure(FailureKind::dev_folder, runs_from_folder_text(id), {{"id", id}});
    }
    return review;
}

std::unexpected<Error> report_slow_download() {
    return report_failure(FailureKind::slow, "the plugin took too long to download", {{"host", ""}});
}

}  // namespace

class PackageDownloads::Turn {
public:
    explicit Turn(std::shared_ptr<PackageDownloads> owner) : owner_(std::move(owner)) {}
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    ~Turn() {
        owner_->slot_.with([](Slot& slot) { slot.download_in_progress = false; });
    }

private:
    std::shared_ptr<PackageDownloads> owner_;
};

Json DownloadResult::json() const {
    return JsonObject{{"ticket", ticket},
                      {"plugin", to_json(plugin)},
                      {"installed", to_json(installed)},
                      {"catalog", catalog},
                      {"url", url}};
}

PackageDownloads::PackageDownloads(PluginFolders folders, std::shared_ptr<Fetcher> fetcher,
                                   std::shared_ptr<PluginCatalog> catalog, const fs::path& cache_folder)
    : folders_(std::move(folders)),
      fetcher_(std::move(fetcher)),
      catalog_(std::move(catalog)),
      folder_(cache_folder) {}

net::Task<Result<DownloadResult>> PackageDownloads::download_plugin_package(FetchRequest request) {
    SharedTurn turn = begin_download();
    if (!turn) co_return report_failure(FailureKind::busy, "another plugin is being downloaded");
    // Each job lets go of its share before it reports, so whoever hears of the end can begin anew at once.
    auto sweep = [this, turn]() mutable {
        const SharedTurn share = std::move(turn);
        folder_.sweep();
    };
    QV_CO_TRY(co_await net::on_pool(std::move(sweep)));

    const auto deadline = net::time_after(fetch_timeout);
    auto arrived =
        co_await net::with_deadline(deadline, fetch_package_bytes(fetcher_, catalog_, std::move(request)));
    if (!arrived) co_return report_slow_download();
    if (!*arrived) co_return fail(describe_fetch_failure(arrived->error()));
    const auto fetched = std::make_shared<const FetchedPackage>(**std::move(arrived));
    QV_CO_TRY(const Identity plugin, co_await net::on_pool(identify, fetched));

    bool is_listed = fetched->catalog_id.has_value();
    if (!is_listed) is_listed = co_await catalog_lists(catalog_, plugin, deadline);
    auto finish = [this, fetched, is_listed, turn = std::move(turn)]() mutable {
        const SharedTurn share = std::move(turn);
        return keep(*fetched, is_listed);
    };
    co_return co_await net::on_pool(std::move(finish));
}

Result<PluginListEntry> PackageDownloads::install(const std::string& ticket, InstallDecisions decisions) {
    const auto pending = slot_.with([&](Slot& slot) {
        auto taken = slot.take(ticket);
        if (taken) slot.download_in_progress = true;
        return taken;
    });
    if (!pending) return report_failure(FailureKind::gone, "the download is gone: open the link again");
    const Turn turn(shared_from_this());
    decisions.incumbent = pending->incumbent;
    auto installed = install_package(folders_, pending->file, pending->source, decisions);
    discard(pending->file);
    return installed;
}

void PackageDownloads::forget(const std::string& ticket) {
    if (const auto pending = slot_.with([&](Slot& slot) { return slot.take(ticket); }))
        discard(pending->file);
}

std::optional<PackageDownloads::PendingDownload> PackageDownloads::Slot::take(const std::string& ticket) {
    if (!pending || pending->ticket != ticket) return std::nullopt;
    return std::exchange(pending, std::nullopt);
}

PackageDownloads::SharedTurn PackageDownloads::begin_download() {
    const bool was_free = slot_.with([](Slot& slot) {
        if (std::exchange(slot.download_in_progress, true)) return false;
        slot.pending.reset();
        return true;
    });
    return was_free ? std::make_shared<Turn>(shared_from_this()) : nullptr;
}

Result<DownloadResult> PackageDownloads::keep(const FetchedPackage& fetched, bool is_listed) {
    QV_TRY(const fs::path folder, folder_.claim());
    const std::string ticket = platform::random_token();
    const fs::path file = folder / std::string(ticket).append(package_extension);
    auto reviewed = save_and_review(folders_, file, fetched.bytes);
    if (!reviewed) discard(file);
    QV_TRY(PackageReview review, std::move(reviewed));

    const Source source = is_listed ? Source(CatalogSource{fetched.address}) : LinkSource{fetched.address};
    slot_.with([&](Slot& slot) { slot.pending = {ticket, file, review.incumbent, source}; });
    return DownloadResult{ticket, std::move(review.plugin), std::move(review.installed), is_listed,
                          fetched.address};
}

}  // namespace qv::plugins
