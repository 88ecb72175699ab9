#include "base/text.h"
#include "net/on_pool.h"
#include "platform/paths.h"
#include "src/torrent/commands/torrent_commands.h"
#include "src/torrent/dirs/folder_list.h"
#include "src/torrent/session/folder_removal.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;

// The root, and whether it is the default folder.
Result<std::pair<std::string, bool>> read_download_root(const fs::path& default_dir) {
    QV_TRY(const TorrentRoots roots, load_torrent_roots(default_dir, {}));  // no disk need answer
    return std::pair(path_text(roots.root), platform::same_path(roots.root, default_dir));
}

struct RootChooser {
    fs::path default_dir;
    fs::path guest_root;
    bool is_guest = false;

    Result<> operator()(const std::optional<std::string>& path) const {
        if (is_guest) return fail("a window opened by another player keeps its torrents in its own folder");
        if (path && platform::lies_within(*path, guest_root)) {
            return fail("this folder is a temporary one of the player's own windows");
        }
        return set_download_root(default_dir, path);
    }
};

}  // namespace

void add_folder_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module,
                         fs::path guest_root, bool is_guest) {
    const fs::path default_dir = module->settings().default_dir;
    commands.implement("torrents", "torrentDir",
                       [default_dir] { return net::on_pool(read_download_root, default_dir); });
    commands.implement("torrents", "torrentSetDir",
                       [choose = RootChooser{default_dir, std::move(guest_root), is_guest},
                        one_at_a_time = net::Semaphore(1)](std::optional<std::string> path) {
                           return net::run_blocking(one_at_a_time, std::bind_front(choose, std::move(path)));
                       });
    commands.implement("torrents", "torrentList",
                       [default_dir] { return net::on_pool(list_torrent_folders, default_dir); });
    commands.implement("torrents", "torrentFolder", [default_dir](std::string info_hash) {
        return net::on_pool(torrent_folder_for_source, default_dir, std::move(info_hash));
    });
    commands.implement("torrents", "torrentClearCache", [module] { return clear_torrent_cache(module); });
    commands.implement("torrents", "torrentForget",
                       [module](std::string path) { return forget_torrent_folder(module, std::move(path)); });
    commands.implement("torrents", "torrentForgetFiles",
                       [module](std::string path, std::vector<std::string> names) {
                           return forget_torrent_files(module, std::move(path), std::move(names));
                       });
    commands.implement("torrents", "torrentRelocate", [module](std::string old_hash, std::string new_hash) {
        return relocate_torrent(module, std::move(old_hash), std::move(new_hash));
    });
}

}  // namespace qv::torrent
