#include "engine/torrent/storage/delete_torrent_files.h"

#include <functional>
#include <set>

#include "base/text.h"
#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"

namespace qv::engine {

void delete_torrent_files(std::span<const TorrentFile> files, TorrentStorage& storage) {
    std::set<std::filesystem::path, std::greater<>> folders;  // each before its ancestors
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (files[i].attributes.padding) continue;
        const std::filesystem::path& path = files[i].relative_path;
        const std::string name = qv::quoted(path.native());
        if (const auto removed = storage.remove_file(i, path)) {
            platform::log_debug(storage_log_target, "deleted the file fi.relative_filename={}", name);
        } else {
            platform::log_warn(storage_log_target, "could not delete file fi.relative_filename={} error={}",
                               name, removed.error().message());
        }
        for (auto folder = path.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
            if (!folders.insert(folder).second) break;
        }
    }
    for (const std::filesystem::path& folder : folders) {
        const std::string name = qv::quoted(folder.native());
        if (const auto removed = storage.remove_directory_if_empty(folder)) {
            platform::log_debug(storage_log_target, "removed {}", name);
        } else {
            platform::log_warn(storage_log_target, "error removing {}: {}", name, removed.error().message());
        }
    }
}

}  // namespace qv::engine
