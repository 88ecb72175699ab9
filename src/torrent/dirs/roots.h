// Where torrents are kept. Each has a folder directly inside a download root: the one that the viewer chose,
// one chosen earlier, or the default folder, which also holds
//
//     .roots.json   the chosen root and the earlier ones
//     .meta/        a copy of each torrent's metainfo (kept_metainfo.h)
//     .session/     the engine's store
//
// Everything that returns a Result or takes roots blocks on the disk; any thread may call it. A root on a
// disk that has gone silent, as a network share may, costs ten seconds once, or less where the caller has
// less patience, and counts as missing until it answers.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "engine/primitives/id160.h"
#include "src/media/disk_wait.h"

namespace qv::torrent {

std::filesystem::path default_torrents_dir(const std::filesystem::path& cache_folder);

inline constexpr auto disk_timeout = media::film_disk_timeout;
// For what can do without the answer.
inline constexpr std::chrono::seconds short_disk_timeout{1};

struct TorrentRoots {
    std::filesystem::path default_dir;
    std::filesystem::path root;                 // where new torrents go; it may not exist
    std::vector<std::filesystem::path> roots;   // those that exist: `root`, the earlier ones, `default_dir`
    std::vector<std::filesystem::path> silent;  // those whose disk does not answer
    bool missing = false;  // one of them is silent or does not exist, as on a disk that is unplugged
};

// Fails with "the disk of FOLDER does not answer" for a path in a silent root, and for a link to such a disk.
Result<> check_disk_answers(const TorrentRoots& roots, const std::filesystem::path& path);

// Fails when the disk does not answer in time. That counts from the first question that it still owes an
// answer to.
Result<bool> is_folder_in_time(const std::filesystem::path& folder,
                               std::chrono::milliseconds timeout = disk_timeout);

// Creates the folder if need be. Fails with "cannot use FOLDER: …" where this user can store nothing in it.
Result<> prepare_download_folder(const std::filesystem::path& folder);

// Creates the default folder, and fails only when it cannot. A damaged roots file counts as none.
Result<TorrentRoots> load_torrent_roots(const std::filesystem::path& default_dir,
                                        std::chrono::seconds timeout = disk_timeout);

// Creates the folder and makes it the root; nothing, or "", goes back to the default folder. The previous
// root is still searched. A failure changes nothing. Callers take turns.
Result<> set_download_root(const std::filesystem::path& default_dir, const std::optional<std::string>& path);

// Goes back to the default folder, and of the earlier roots searches only these.
Result<> reset_download_root(const std::filesystem::path& default_dir, std::vector<std::string> earlier);

// Whether both exist and are the same once links are resolved.
bool is_same_folder(const std::filesystem::path& a, const std::filesystem::path& b);

// Whether the player may delete this folder: it lies directly in a root and its name carries an info hash, or
// directly in the default folder and its name does not begin with a dot. Never one that is or holds a root.
bool path_within_roots(const TorrentRoots& roots, const std::filesystem::path& path);

// The torrent's existing folder, under whatever title.
std::optional<std::filesystem::path> find_folder_in_roots(const TorrentRoots& roots, const Id160& info_hash);

// The same, else the path of a new one in the current root, which is not created.
std::filesystem::path torrent_folder_for_name(const TorrentRoots& roots, const Id160& info_hash,
                                              const std::optional<std::string>& title);

// The existing folder as text. Nothing, too, for a text that is not 40 hexadecimal digits.
Result<std::optional<std::string>> torrent_folder_for_source(const std::filesystem::path& default_dir,
                                                             std::string_view info_hash);

}  // namespace qv::torrent
