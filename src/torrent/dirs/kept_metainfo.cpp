#include "src/torrent/dirs/kept_metainfo.h"

#include "base/text.h"
#include "platform/files.h"
#include "src/torrent/dirs/roots.h"

namespace qv::torrent {

namespace fs = std::filesystem;

Result<TorrentDocument> TorrentDocument::parse(Bytes bytes) {
    QV_TRY(engine::Metainfo metainfo, engine::parse_metainfo(bytes));
    return TorrentDocument{std::move(bytes), std::move(metainfo)};
}

std::optional<std::string> TorrentDocument::title() const {
    const auto& name = metainfo.info->name;
    if (!name || trim(*name).empty()) return std::nullopt;
    return std::string(trim(*name));
}

fs::path torrent_sidecar_path(const fs::path& default_dir, const Id160& info_hash) {
    return default_dir / ".meta" / (info_hash.hex() + ".torrent");
}

Result<TorrentDocument> read_kept_metainfo(const fs::path& default_dir, const Id160& info_hash) {
    QV_TRY(const std::string bytes, platform::read_file(torrent_sidecar_path(default_dir, info_hash)));
    auto document = TorrentDocument::parse(Bytes(bytes.begin(), bytes.end()));
    if (!document) return fail(document.error().message(), ErrorKind::invalid_input);
    if (document->info_hash() != info_hash) return fail("it is another torrent's", ErrorKind::invalid_input);
    return document;
}

Result<> keep_metainfo(const fs::path& default_dir, const TorrentDocument& document) {
    const fs::path path = torrent_sidecar_path(default_dir, document.info_hash());
    QV_TRY(platform::create_folders(path.parent_path()));
    // Tracker URLs hold passkeys. A copy that a power cut damages is replaced by the next add.
    return platform::replace_file(path, document.bytes,
                                  {.access = platform::Access::owner_only, .durable = false});
}

Result<DownloadedTorrent> parse_downloaded_torrent(const fs::path& default_dir, Bytes bytes) {
    const auto document = TorrentDocument::parse(std::move(bytes));
    if (!document) return fail("not_torrent", ErrorKind::invalid_input);
    QV_TRY(load_torrent_roots(default_dir, {}));  // for the folder; no disk need answer
    QV_TRY(keep_metainfo(default_dir, *document));
    return DownloadedTorrent{document->info_hash().hex(), document->title()};
}

}  // namespace qv::torrent
