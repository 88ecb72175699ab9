#include "src/torrent/dirs/folder_list.h"

#include <algorithm>

#include "base/text.h"
#include "platform/files.h"
#include "src/torrent/dirs/disk_usage.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/kept_metainfo.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;

TorrentFolderRow describe_folder(const fs::path& default_dir, const fs::path& path) {
    TorrentFolderRow row{.folder = path.filename(), .path = path_text(path), .size = size_on_disk(path)};
    const auto info_hash = info_hash_folder_name(row.folder);
    if (!info_hash) return row;
    row.info_hash = info_hash->hex();
    if (const auto kept = read_kept_metainfo(default_dir, *info_hash)) row.name = kept->title();
    if (!row.name) row.name = title_of_folder_name(row.folder);
    return row;
}

}  // namespace

std::vector<fs::path> find_torrent_folders(const TorrentRoots& roots) {
    std::vector<fs::path> folders;
    for (const fs::path& root : roots.roots) {
        for (const platform::FolderEntry& entry : platform::readable_entries(root)) {
            if (platform::is_folder(entry.path) && path_within_roots(roots, entry.path)) {
                folders.push_back(entry.path);
            }
        }
    }
    return folders;
}

Result<std::vector<TorrentFolderRow>> list_torrent_folders(const fs::path& default_dir) {
    QV_TRY(const TorrentRoots roots, load_torrent_roots(default_dir));
    std::vector<TorrentFolderRow> rows;
    for (const fs::path& path : find_torrent_folders(roots))
        rows.push_back(describe_folder(default_dir, path));
    std::ranges::stable_sort(rows, std::greater(), &TorrentFolderRow::size);
    return rows;
}

}  // namespace qv::torrent
