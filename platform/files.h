// Files and folders by their paths. To keep one file open and work inside it, see open_file.h.
//
// Everything here blocks its thread for as long as the disk takes, and may be called from any thread.
// Failures carry the system's own words, such as "No such file or directory (os error 2)", and their kind:
// ErrorKind::not_found means that the path does not exist, and nothing else is reported so.
//
// A path with a NUL in it is refused (check_path in paths.h).
//
// Links are symbolic links. Each function says whether it follows the last one; those that delete never do.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::platform {

// --- What a path is -------------------------------------------------------------------------------

enum class FileKind { file, folder, link, other };  // `other`: devices, pipes, sockets
enum class Links { follow, keep };

struct FileInfo {
    FileKind kind = FileKind::other;
    std::uint64_t size = 0;       // the length of its content
    std::uint64_t allocated = 0;  // what it takes on the disk; less than `size` for a file with holes
    std::chrono::system_clock::time_point modified;
};

Result<FileInfo> file_info(const std::filesystem::path& path, Links links = Links::follow);

// Short questions for which every failure means no.
bool path_exists(const std::filesystem::path& path, Links links = Links::follow);
bool is_file(const std::filesystem::path& path, Links links = Links::follow);
bool is_folder(const std::filesystem::path& path, Links links = Links::follow);

// The absolute path with all links resolved. Fails when the path does not exist.
Result<std::filesystem::path> canonical_path(const std::filesystem::path& path);
// Where a symbolic link leads, as it is written there; empty for everything else. Asks the disk just once.
std::filesystem::path read_link(const std::filesystem::path& path);

// --- Whole files ----------------------------------------------------------------------------------

// Who may use a new file or folder. One that exists already keeps what it has.
enum class Access {
    usual,       // as the user's settings say
    owner_only,  // nobody but this user: secrets and private media
    program,     // as usual, and it may be started
};

inline constexpr std::uint64_t no_limit = std::numeric_limits<std::uint64_t>::max();

// The whole content. Reads plain files alone ("not a plain file" otherwise: a pipe would hang) and fails with
// ErrorKind::too_large, without having read more, when there are more bytes than `max_bytes`.
Result<std::string> read_file(const std::filesystem::path& path, std::uint64_t max_bytes = no_limit);

struct ReplaceOptions {
    // With `usual`, a file that is replaced keeps its permissions; the others hold for an old file too.
    Access access = Access::usual;
    // Whether the new content must survive a power cut from the moment of success on. Without it the
    // content is as whole after a crash of the program, and much faster: right for what can be made again.
    bool durable = true;
    // For a file that several processes read, change and replace without waiting for each other. Says whether
    // the file is still the one that the new content was made from. When it is not, or another process
    // replaces it in the same moment, that stands, and this fails with ErrorKind::busy.
    std::function<bool()> still_current;
    // An editor takes no part in that, so this fails as well while anybody has such a file open for writing
    // or changes it after that look. Whoever begins anew after a `busy` must stop yielding at some time, or
    // loses to a program that writes all the time.
    bool yield_to_editors = true;
};
// Puts new content in place of a file, or makes the file. Readers, and whoever looks after a crash, see the
// old content or the new, never a part. A failure leaves the old file as it was. A link at `path` is itself
// replaced. A file stays its owner's, also when the administrator replaces it.
Result<> replace_file(const std::filesystem::path& path, ByteView content, ReplaceOptions options = {});

// Whether anybody has a file open for writing, as far as its disk can tell.
bool is_open_for_writing(const std::filesystem::path& path);

// Deletes the unfinished content that replace_file left in a folder when the program was killed in the middle
// of it. To be called while nobody else writes there.
void remove_unfinished_files(const std::filesystem::path& folder);

// Makes a file that must not exist yet: ErrorKind::already_exists otherwise. A failure leaves no file.
Result<> create_file(const std::filesystem::path& path, ByteView content, Access access = Access::usual);

// Adds to the end of a file in one piece, so that writers do not mix; makes the file when missing.
Result<> append_to_file(const std::filesystem::path& path, ByteView content);

// Copies a plain file, links followed, over whatever file is there. Others may read an unfinished copy.
Result<> copy_plain_file(const std::filesystem::path& from, const std::filesystem::path& to);

// --- Folders --------------------------------------------------------------------------------------

// Makes a folder and all missing folders above it. One that exists is fine.
Result<> create_folders(const std::filesystem::path& path, Access access = Access::usual);
// Makes exactly one folder: ErrorKind::already_exists when anything is there.
Result<> create_folder(const std::filesystem::path& path, Access access = Access::usual);

// Fails when this user can create, replace or move nothing in the folder.
Result<> check_folder_may_change(const std::filesystem::path& path);

struct FolderEntry {
    std::filesystem::path path;  // the folder's path with the name appended
    // What the entry itself is, links not followed. An error when this one could not be looked at.
    Result<FileInfo> info;

    std::string name() const { return path.filename().native(); }
    bool is(FileKind kind) const { return info && info->kind == kind; }
};
// The entries in the order in which the system lists them, without "." and "..", and no more than
// `max_entries`.
Result<std::vector<FolderEntry>> list_folder(const std::filesystem::path& path,
                                             std::uint64_t max_entries = no_limit);
// The same for callers to whom a folder that is missing or cannot be read is an empty one.
std::vector<FolderEntry> readable_entries(const std::filesystem::path& path,
                                          std::uint64_t max_entries = no_limit);
// Only their paths. Does not ask the disk of an entry that lies on one of its own, which may be silent.
std::vector<std::filesystem::path> paths_in(const std::filesystem::path& folder);

// Copies a folder with everything in it, or a single file. Existing files are replaced, others stay. Links
// are followed; a link that leads nowhere or back into a folder being copied is left out, and so are pipes,
// devices and what vanishes meanwhile. Stops at the first failure and leaves what was copied until then.
Result<> copy_tree(const std::filesystem::path& from, const std::filesystem::path& to);

// --- Moving and deleting --------------------------------------------------------------------------

// Moves a file or folder to a new path on the same disk, in one step. An existing file there is replaced, a
// folder only when it is empty. ErrorKind::not_found means that `from` does not exist.
Result<> rename_path(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives two existing files or folders of one disk each other's path, in one step. ErrorKind::unsupported
// where the file system cannot.
Result<> exchange_paths(const std::filesystem::path& a, const std::filesystem::path& b);

// Waits until the names in a folder lie on the disk itself, as File::flush does for a file's content.
Result<> flush_folder(const std::filesystem::path& path);

// Deletes a file, or a link itself.
Result<> remove_file(const std::filesystem::path& path);
Result<> remove_empty_folder(const std::filesystem::path& path);
// Deletes whatever is there with everything in it. Links inside it, and `path` itself when it is one, are
// deleted and never entered. A failure may leave a part.
Result<> remove_tree(const std::filesystem::path& path);

// --- The rest -------------------------------------------------------------------------------------

// A second name for a file on the same disk.
Result<> link_file(const std::filesystem::path& existing, const std::filesystem::path& link);
// A new path that leads to another, where nothing needs to be yet. `target` must be absolute.
Result<> link_path(const std::filesystem::path& target, const std::filesystem::path& link);

Result<> set_modified_now(const std::filesystem::path& path);

// Short texts of this program's own that the disk keeps with a file or folder for as long as that exists,
// under whatever path. `name` tells them apart. Some disks keep none.
Result<> set_label(const std::filesystem::path& path, std::string_view name, const std::string& label);
Result<std::string> read_label(const std::filesystem::path& path, std::string_view name);

// The bytes that this user can still write on the disk that holds the path.
Result<std::uint64_t> free_space(const std::filesystem::path& path);

}  // namespace qv::platform
