// New files, and new content in place of old (platform/files.h).
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include <fmt/core.h>

#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "platform/random.h"

namespace qv::platform {

namespace {

namespace fs = std::filesystem;

// The new content of a file has a name with this end until it is whole: a point, 16 digits, ".new". Where
// processes have to find each other's, "." and the name of the file stand before.
constexpr std::string_view unfinished_extension = ".new";
constexpr std::size_t unfinished_end = 1 + 16 + unfinished_extension.size();

bool is_unfinished(std::string_view name) {
    return name.size() >= unfinished_end && name.starts_with('.') &&
           name[name.size() - unfinished_end] == '.' && name.ends_with(unfinished_extension);
}

// Whose a plain file is, and who may use it.
std::optional<struct stat> status_of_file(const Descriptor& file) {
    struct stat status {};
    if (::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    return status;
}

std::optional<struct stat> status_of_file(const fs::path& path) {
    return status_of_file(Descriptor(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)));
}

// Some file systems number their files by the paths.
bool has_lasting_numbers(const fs::path& path) {
    struct statfs disk {};
    return ::statfs(path.c_str(), &disk) == 0 && static_cast<std::uint32_t>(disk.f_type) != FUSE_SUPER_MAGIC;
}

// Whether a path leads to the file that was known under another one, and nobody has written to it since. The
// clock for that stands still for milliseconds.
bool is_still(const struct stat& known, const fs::path& path) {
    const auto now = status_of_file(path);
    return now && (now->st_ino == known.st_ino || !has_lasting_numbers(path)) &&
           now->st_size == known.st_size && now->st_mtim.tv_sec == known.st_mtim.tv_sec &&
           now->st_mtim.tv_nsec == known.st_mtim.tv_nsec;
}

// `replaced` is the file whose place it will take, if any.
Result<> write_new_file(const fs::path& path, ByteView content, Access access, bool flush,
                        const std::optional<struct stat>& replaced = std::nullopt) {
    const bool keeps_permissions = replaced && access == Access::usual;
    QV_TRY(auto file,
           File::open(path, OpenFor::creating_new, keeps_permissions ? Access::owner_only : access));
    if (replaced && replaced->st_uid != ::geteuid()) {
        // After a run with `sudo` the viewer must still be able to read it. Others may not do this.
        [[maybe_unused]] const int owned = ::fchown(file.descriptor(), replaced->st_uid, replaced->st_gid);
    }
    // Fails on disks that know no permissions.
    if (keeps_permissions) ::fchmod(file.descriptor(), replaced->st_mode & ACCESSPERMS);
    auto written = file.write_at(0, content);
    if (written && flush) written = file.flush();
    if (!written) ::unlink(path.c_str());
    return written;
}

// Puts a new file in place of the `replaced` one, or where none is. What others have put there since, or are
// writing to, comes out and goes back: false. They may save again in that very moment, so what goes back
// counts as replaced, too. Nothing where the disk cannot exchange or link files.
std::optional<bool> take_place_of(std::optional<struct stat> replaced, const fs::path& fresh,
                                  const fs::path& path) {
    constexpr int max_attempts = 100;  // a program may write without end
    for (int attempt = 1; attempt <= max_attempts; ++attempt) {
        const bool is_first = attempt == 1;
        const auto placed = status_of_file(fresh);
        const auto exchanged = exchange_paths(fresh, path);
        if (exchanged) {
            if (replaced && !is_open_for_writing(fresh) && is_still(*replaced, fresh)) return is_first;
            replaced = placed;
            continue;
        }
        // An editor may have moved the old file away and be about to write its own.
        const bool is_free = exchanged.error().kind() == ErrorKind::not_found;
        const auto linked = is_free ? link_file(fresh, path) : exchanged;
        if (linked) return is_first;
        if (linked.error().kind() != ErrorKind::already_exists)
            return is_first ? std::nullopt : std::optional(false);
    }
    return false;
}

// Deletes what others are about to put in place of the same file.
Result<> remove_rivals(const fs::path& path, std::string_view prefix, std::string_view own_name) {
    std::error_code error;
    for (fs::directory_iterator entry(path.empty() ? "." : path, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        const bool rival = name != own_name && name.starts_with(prefix) && is_unfinished(name) &&
                           name.size() == prefix.size() + unfinished_end;
        if (rival) ::unlink(entry->path().c_str());
    }
    return error ? fail_system(error.value()) : Result<>();
}

}  // namespace

Result<> replace_file(const fs::path& path, ByteView content, ReplaceOptions options) {
    QV_TRY(check_path(path));
    const std::string prefix = options.still_current ? "." + path.filename().native() : "";
    const std::string name =
        fmt::format("{}.{:016x}{}", prefix, random_number<std::uint64_t>(), unfinished_extension);
    const fs::path fresh = path.parent_path() / name;
    // As long as it is open, no other file gets its number.
    const Descriptor old(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    const auto replaced = status_of_file(old);
    const bool yields = options.yield_to_editors && (replaced || !old);  // not to links
    QV_TRY(write_new_file(fresh, content, options.access, options.durable, replaced));
    const auto renamed = [&]() -> Result<> {
        const auto outrun = [] { return fail("somebody else has changed it", ErrorKind::busy); };
        if (options.still_current) {
            // In this order: of two processes that both find the file current, one no longer has anything to
            // rename, however long it is frozen in between. One that has lost its own file deletes no other,
            // or on a slow disk nobody would ever get through.
            if (!path_exists(fresh)) return outrun();
            QV_TRY(remove_rivals(path.parent_path(), prefix, name));
            if (options.yield_to_editors && is_open_for_writing(path)) return outrun();
            if (!options.still_current()) return outrun();
            if (yields) {
                if (const auto taken = take_place_of(replaced, fresh, path))
                    return *taken ? Result<>() : outrun();
            }
        }
        if (::rename(fresh.c_str(), path.c_str()) == 0) return {};
        return options.still_current && errno == ENOENT ? outrun() : fail_system(errno);
    }();
    ::unlink(fresh.c_str());  // what failed, or what came out
    if (!renamed || !options.durable) return renamed;
    return flush_folder(path.parent_path());
}

bool is_open_for_writing(const fs::path& path) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    // The system grants no lease then. To whoever holds one it sends a signal when another opens the file:
    // this one does nothing, the usual one would end the program. Closing the file gives the lease back.
    ::fcntl(file.get(), F_SETSIG, SIGURG);
    if (::fcntl(file.get(), F_SETLEASE, F_RDLCK) == 0 || errno != EAGAIN) return false;
    // Servers refuse it for files that nobody has open, too.
    struct statfs disk {};
    if (::fstatfs(file.get(), &disk) != 0) return false;
    const auto type = static_cast<std::uint32_t>(disk.f_type);
    return type != NFS_SUPER_MAGIC && type != CIFS_SUPER_MAGIC && type != SMB2_SUPER_MAGIC;
}

void remove_unfinished_files(const fs::path& folder) {
    for (const fs::path& path : paths_in(folder))
        if (is_unfinished(path.filename().native())) ::unlink(path.c_str());
}

Result<> create_file(const fs::path& path, ByteView content, Access access) {
    return write_new_file(path, content, access, false);
}

}  // namespace qv::platform
