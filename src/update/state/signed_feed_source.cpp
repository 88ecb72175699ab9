#include "src/update/state/signed_feed_source.h"

#include "src/update/download/mirrors.h"
#include "src/update/feed/signed_feed.h"

namespace qv::update {

Result<std::vector<platform::UpdatePackage>> SignedFeedSource::packages(const std::string& channel,
                                                                        const std::string& package_id) {
    if (!verified_feed_entries_) {
        const FeedRequirements required{.keys = settings_.keys, .channel = channel, .package_id = package_id};
        QV_TRY(verified_feed_entries_, fetch_signed_release_feed(services_, settings_.location, required));
    }
    return *verified_feed_entries_;
}

Result<> SignedFeedSource::download(const platform::UpdatePackage& package, const std::filesystem::path& to,
                                    const std::function<void(int percent)>& /*progress*/) {
    if (!platform::is_plain_file_name(package.file_name))
        return fail("refused to download " + package.file_name);
    if (const auto full = state_.target(); full && package.is_delta()) {
        remove_partial_download((to.parent_path() / full->file_name).replace_extension("partial"));
    }
    state_.begin_file(package);
    QV_TRY(const auto client, make_download_client(services_));
    const FileDownload download{
        .client = client, .package = package, .file = to, .progress = [this](std::uint64_t bytes) {
            state_.report_bytes(bytes);
        }};
    const auto addresses = package_addresses(services_, settings_.location, package, settings_.hint);
    QV_TRY(download_from_any(download, addresses, settings_.retry_pause));
    state_.finish_file(package);
    return {};
}

}  // namespace qv::update
