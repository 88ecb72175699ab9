#include "src/torrent/session/folder_removal.h"

#include <algorithm>

#include "net/on_pool.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/paths.h"
#include "src/torrent/dirs/disk_usage.h"
#include "src/torrent/dirs/folder_list.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/session/store_pruning.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using ModulePtr = std::shared_ptr<TorrentModuleState>;

std::optional<Id160> info_hash_of(const fs::path& folder) {
    return info_hash_folder_name(folder.filename().native());
}

// Returns the path without a "/" or "/." at its end, with which a link would count as its target.
Result<fs::path> check_torrent_folder(const fs::path& default_dir, const fs::path& path) {
    QV_TRY(const TorrentRoots roots, load_torrent_roots(default_dir));
    const auto parent = platform::parent_folder(path);
    const auto name = platform::last_name(path);
    if (!parent || !name) return fail("bad folder", ErrorKind::invalid_input);
    // A root itself may have been given with "..", and its folders are listed like that.
    const auto is_parent = [&](const fs::path& root) { return platform::same_path(*parent, root); };
    if (std::ranges::count(path, "..") > 0 && std::ranges::none_of(roots.roots, is_parent))
        return fail("bad folder", ErrorKind::invalid_input);
    fs::path folder = *parent / *name;
    QV_TRY(check_disk_answers(roots, folder));
    if (!platform::is_folder(folder, platform::Links::keep) || !path_within_roots(roots, folder)) {
        return fail("not a torrent folder", ErrorKind::invalid_input);
    }
    return folder;
}

// Ends all use of the folder's files.
net::Task<Result<>> release_folder(ModulePtr module, fs::path folder) {
    const auto info_hash = info_hash_of(folder);
    if (info_hash) co_await module->remove_torrent_from_session(*info_hash);
    co_return co_await net::on_pool(module->settings().forget_media_under, folder);
}

void remove_kept_metainfo(const fs::path& default_dir, const fs::path& folder) {
    if (const auto info_hash = info_hash_of(folder)) {
        // There may be none, and one that stays does no harm.
        static_cast<void>(platform::remove_file(torrent_sidecar_path(default_dir, *info_hash)));
    }
}

Result<std::uint64_t> remove_measured(const fs::path& path) {
    const std::uint64_t size = size_on_disk(path);
    QV_TRY(platform::remove_tree(path));
    return size;
}

Result<std::uint64_t> remove_torrent_folder(const fs::path& default_dir, const fs::path& folder) {
    remove_kept_metainfo(default_dir, folder);
    return remove_measured(folder);
}

std::uint64_t remove_loose_files(const fs::path& folder) {
    std::uint64_t freed = 0;
    for (const auto& entry : platform::readable_entries(folder)) {
        if (!platform::is_folder(entry.path)) freed += remove_measured(entry.path).value_or(0);
    }
    return freed;
}

// What a clearing has left, such as the film that plays, can then still be listed and deleted.
Result<> remember_roots_in_use(const TorrentRoots& roots) {
    std::vector<std::string> in_use(roots.silent.begin(), roots.silent.end());
    for (const fs::path& folder : find_torrent_folders(roots)) {
        const fs::path root = folder.parent_path();
        if (!is_same_folder(root, roots.default_dir)) in_use.push_back(root);
    }
    return in_use.empty() ? Result<>() : reset_download_root(roots.default_dir, std::move(in_use));
}

Result<fs::path> find_folder_to_move(const TorrentRoots& roots, const Id160& from, const Id160& to) {
    const auto folder = find_folder_in_roots(roots, from);
    if (!folder) return fail("nothing to move", ErrorKind::not_found);
    if (find_folder_in_roots(roots, to)) return fail("target exists", ErrorKind::already_exists);
    return *folder;
}

}  // namespace

net::Task<Result<std::uint64_t>> forget_torrent_folder(ModulePtr module, std::string path) {
    const fs::path& default_dir = module->settings().default_dir;
    const auto turn = co_await module->lock_session();
    QV_CO_TRY(const fs::path folder, co_await net::on_pool(check_torrent_folder, default_dir, path));
    QV_CO_TRY(co_await release_folder(module, folder));
    auto removed = co_await net::on_pool(remove_torrent_folder, default_dir, folder);
    QV_CO_TRY(co_await net::on_pool(prune_free_session_store, session_store_folder(default_dir)));
    co_return removed;
}

net::Task<Result<std::uint64_t>> forget_torrent_files(ModulePtr module, std::string path,
                                                      std::vector<std::string> names) {
    const auto turn = co_await module->lock_session();
    QV_CO_TRY(const fs::path folder,
              co_await net::on_pool(check_torrent_folder, module->settings().default_dir, path));
    if (names.empty()) co_return 0;
    QV_CO_TRY(co_await release_folder(module, folder));
    const std::set<std::string> wanted(names.begin(), names.end());
    co_return co_await net::on_pool(remove_named_files, folder, wanted);
}

net::Task<Result<>> relocate_torrent(ModulePtr module, std::string old_hash, std::string new_hash) {
    const fs::path& default_dir = module->settings().default_dir;
    const auto turn = co_await module->lock_session();
    QV_CO_TRY(const TorrentRoots roots, co_await net::on_pool(load_torrent_roots, default_dir, disk_timeout));
    const auto from = Id160::from_hex(old_hash);
    const auto to = Id160::from_hex(new_hash);
    if (!from || !to) co_return fail("bad hash", ErrorKind::invalid_input);
    if (from == to) co_return Result<>();
    QV_CO_TRY(const fs::path folder, co_await net::on_pool(find_folder_to_move, roots, *from, *to));
    QV_CO_TRY(co_await release_folder(module, folder));
    QV_CO_TRY(co_await net::on_pool(platform::rename_path, folder, folder.parent_path() / to->hex()));
    co_return co_await net::on_pool(remove_kept_metainfo, default_dir, folder);
}

net::Task<Result<std::uint64_t>> clear_torrent_cache(ModulePtr module) {
    const auto turn = co_await module->lock_session();
    QV_CO_TRY(const TorrentRoots roots,
              co_await net::on_pool(load_torrent_roots, module->settings().default_dir, disk_timeout));
    QV_CO_TRY(const auto folders, co_await net::on_pool(find_torrent_folders, roots));
    QV_CO_TRY(std::uint64_t freed, co_await net::on_pool(remove_loose_files, roots.default_dir));
    for (const fs::path& folder : folders) {
        const auto info_hash = info_hash_of(folder);
        if (info_hash && module->torrents()->find(info_hash->hex())) continue;
        // Several users may share a root.
        QV_CO_TRY(const bool is_own, co_await net::on_pool(platform::was_made_by_user, folder));
        if (!is_own) continue;
        QV_CO_TRY(co_await release_folder(module, folder));
        const auto removed = co_await net::on_pool(remove_torrent_folder, roots.default_dir, folder);
        freed += removed.value_or(0);
    }
    QV_CO_TRY(co_await net::on_pool(prune_free_session_store, session_store_folder(roots.default_dir)));
    QV_CO_TRY(co_await net::on_pool(remember_roots_in_use, roots));
    co_return freed;
}

}  // namespace qv::torrent
