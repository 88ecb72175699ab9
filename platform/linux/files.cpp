#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <system_error>

#include <fmt/core.h>

#include "platform/linux/file_info.h"
#include "platform/linux/write_all.h"
#include "platform/open_file.h"
#include "platform/paths.h"

namespace qv::platform {

namespace {

namespace fs = std::filesystem;

mode_t folder_mode(Access access) { return access == Access::owner_only ? 0700 : 0777; }

// "link/" means what the link leads to, "link" the link itself.
fs::path without_last_slashes(const fs::path& path) {
    std::string text = path.native();
    while (text.size() > 1 && text.ends_with('/')) text.pop_back();
    return text;
}

Result<Descriptor> open_folder(const fs::path& path) {
    Descriptor folder(uninterrupted(
        [&] { return ::open(path.empty() ? "." : path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); }));
    if (!folder) return fail_system(errno);
    return folder;
}

constexpr const char* label_prefix = "user.quorvane2.";  // of an extended attribute's name

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};
using OpenFolder = std::unique_ptr<DIR, CloseFolder>;

Result<OpenFolder> open_for_listing(const fs::path& path) {
    OpenFolder folder(::opendir(path.empty() ? "." : path.c_str()));
    if (!folder) return fail_system(errno);
    return folder;
}

// Without "." and ".."; null at the end.
Result<const dirent*> next_entry(DIR* folder) {
    for (;;) {
        errno = 0;
        const dirent* entry = ::readdir(folder);
        if (!entry && errno != 0) return fail_system(errno);
        const std::string_view name = entry ? entry->d_name : "";
        if (name != "." && name != "..") return entry;
    }
}

// As many folders in each other as one path can name. Deeper ones would fill the stack.
constexpr int max_levels = PATH_MAX / 2;

Result<> remove_entry(int folder, const char* name, int levels);

Result<> empty_folder(int parent, const char* name, int levels) {
    if (levels == 0) return fail_system(ENAMETOOLONG);
    Descriptor opened(::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!opened) return fail_system(errno);
    const OpenFolder folder(::fdopendir(opened.get()));
    if (!folder) return fail_system(errno);
    const int number = opened.release();
    std::vector<std::string> names;
    for (;;) {
        QV_TRY(const dirent* entry, next_entry(folder.get()));
        if (!entry) break;
        names.emplace_back(entry->d_name);
    }
    for (const std::string& inside : names) {
        const auto removed = remove_entry(number, inside.c_str(), levels - 1);
        if (!removed && removed.error().kind() != ErrorKind::not_found) return removed;
    }
    return {};
}

// Deletes an entry of an open folder, with everything in it.
Result<> remove_entry(int folder, const char* name, int levels) {
    if (::unlinkat(folder, name, 0) == 0) return {};
    if (errno != EISDIR) return fail_system(errno);
    // Others may add files meanwhile. But a few passes must do: some disks (FUSE) only give a file that is in
    // use another name when it is deleted, again and again.
    for (int pass = 1;; ++pass) {
        QV_TRY(empty_folder(folder, name, levels));
        if (::unlinkat(folder, name, AT_REMOVEDIR) == 0) return {};
        if (errno != ENOTEMPTY || pass == 5) return fail_system(errno);
    }
}

// What a file is, whatever paths lead to it.
struct Identity {
    dev_t device = 0;
    ino_t number = 0;
    bool operator==(const Identity&) const = default;
};

Result<Identity> identity_of(const fs::path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) return fail_system(errno);
    return Identity{status.st_dev, status.st_ino};
}

// `inside` holds the folders that are being copied around this one, and the copies of them.
Result<> copy_all(const fs::path& from, const fs::path& to, std::vector<Identity>& inside) {
    QV_TRY(auto info, file_info(from));
    if (info.kind == FileKind::other) return {};
    if (info.kind == FileKind::file) return copy_plain_file(from, to);

    QV_TRY(auto source, identity_of(from));
    if (std::ranges::find(inside, source) != inside.end()) return {};
    QV_TRY(create_folders(to));
    QV_TRY(auto copy, identity_of(to));
    inside.insert(inside.end(), {source, copy});
    QV_TRY(auto entries, list_folder(from));
    for (const auto& entry : entries) {
        auto copied = copy_all(entry.path, to / entry.path.filename(), inside);
        // A link may lead nowhere, and a file may have gone since the folder was listed.
        if (!copied && path_exists(entry.path)) return copied;
    }
    inside.resize(inside.size() - 2);
    return {};
}

}  // namespace

// --- What a path is -------------------------------------------------------------------------------

Result<FileInfo> file_info(const fs::path& path, Links links) {
    QV_TRY(check_path(path));
    struct stat status {};
    const int failed = links == Links::follow ? ::stat(path.c_str(), &status)
                                              : ::lstat(without_last_slashes(path).c_str(), &status);
    if (failed != 0) return fail_system(errno);
    return file_info_from(status);
}

bool path_exists(const fs::path& path, Links links) { return file_info(path, links).has_value(); }

bool is_file(const fs::path& path, Links links) {
    auto info = file_info(path, links);
    return info && info->kind == FileKind::file;
}

bool is_folder(const fs::path& path, Links links) {
    auto info = file_info(path, links);
    return info && info->kind == FileKind::folder;
}

Result<fs::path> canonical_path(const fs::path& path) {
    QV_TRY(check_path(path));
    const std::unique_ptr<char, decltype(&std::free)> real(::realpath(path.c_str(), nullptr), &std::free);
    if (!real) return fail_system(errno);
    return fs::path(real.get());
}

fs::path read_link(const fs::path& path) {
    std::array<char, PATH_MAX> target{};
    const ssize_t length = ::readlink(path.c_str(), target.data(), target.size());
    return length > 0 ? fs::path(target.begin(), std::next(target.begin(), length)) : fs::path();
}

// --- Whole files ----------------------------------------------------------------------------------

Result<std::string> read_file(const fs::path& path, std::uint64_t max_bytes) {
    QV_TRY(auto file, File::open(path, OpenFor::reading));
    QV_TRY(auto info, file.info());
    if (info.size > max_bytes)
        return fail(fmt::format("more than {} bytes", max_bytes), ErrorKind::too_large);
    // The size is only a hint: the file may grow meanwhile, and the system's own files say 0. So every read
    // asks for more than is expected, and the first that gets less is the last.
    std::string content;
    std::uint64_t step = info.size + 4096;
    for (;;) {
        const std::size_t before = content.size();
        content.resize(before + std::min(step, max_bytes - before + (max_bytes == no_limit ? 0 : 1)));
        const std::span<std::uint8_t> fresh(reinterpret_cast<std::uint8_t*>(content.data()) + before,
                                            content.size() - before);
        QV_TRY(auto count, file.read_at(before, fresh));
        content.resize(before + count);
        if (content.size() > max_bytes)
            return fail(fmt::format("more than {} bytes", max_bytes), ErrorKind::too_large);
        if (count < fresh.size()) return content;
        step = content.size();
    }
}

Result<> append_to_file(const fs::path& path, ByteView content) {
    QV_TRY(auto file, File::open(path, OpenFor::creating));
    if (::fcntl(file.descriptor(), F_SETFL, O_APPEND) != 0) return fail_system(errno);
    return write_all(file.descriptor(), content);
}

Result<> copy_plain_file(const fs::path& from, const fs::path& to) {
    QV_TRY(check_path(to));
    QV_TRY(auto info, file_info(from));
    if (info.kind == FileKind::folder) return fail_system(EISDIR);
    if (info.kind != FileKind::file) return fail("not a plain file", ErrorKind::invalid_input);
    QV_TRY(const auto original, identity_of(from));
    if (const auto there = identity_of(to); there && *there == original) return fail_system(EEXIST);

    // Not std::filesystem::copy_file: it can call a copy whole that has filled the disk.
    QV_TRY(const auto source, File::open(from, OpenFor::reading));
    QV_TRY(const auto copy, File::open(to, OpenFor::emptying));
    struct stat status {};
    if (::fstat(source.descriptor(), &status) == 0) ::fchmod(copy.descriptor(), status.st_mode & ACCESSPERMS);
    std::vector<std::uint8_t> buffer(1 << 17);
    for (std::uint64_t offset = 0;; offset += buffer.size()) {
        QV_TRY(const auto count, source.read_at(offset, buffer));
        QV_TRY(copy.write_at(offset, std::span(buffer).first(count)));
        if (count < buffer.size()) return {};
    }
}

// --- Folders --------------------------------------------------------------------------------------

Result<> create_folder(const fs::path& path, Access access) {
    QV_TRY(check_path(path));
    if (::mkdir(path.c_str(), folder_mode(access)) != 0) return fail_system(errno);
    return {};
}

Result<> create_folders(const fs::path& path, Access access) {
    if (path.empty()) return {};  // the current folder
    auto made = create_folder(path, access);
    if (!made && made.error().kind() == ErrorKind::not_found) {
        const auto parent = parent_folder(path);
        if (!parent || parent->empty()) return made;
        QV_TRY(create_folders(*parent, access));
        made = create_folder(path, access);
    }
    // Somebody else may make the same folder at the same time, which is as good.
    if (!made && is_folder(path)) return {};
    return made;
}

Result<> check_folder_may_change(const fs::path& path) {
    QV_TRY(check_path(path));
    if (::faccessat(AT_FDCWD, path.c_str(), W_OK | X_OK, AT_EACCESS) != 0) return fail_system(errno);
    return {};
}

Result<std::vector<FolderEntry>> list_folder(const fs::path& path, std::uint64_t max_entries) {
    QV_TRY(check_path(path));
    QV_TRY(const OpenFolder folder, open_for_listing(path));
    std::vector<FolderEntry> entries;
    while (entries.size() < max_entries) {
        QV_TRY(const dirent* entry, next_entry(folder.get()));
        if (!entry) return entries;
        struct stat status {};
        if (::fstatat(::dirfd(folder.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0) {
            entries.push_back({path / entry->d_name, file_info_from(status)});
        } else if (errno != ENOENT) {  // otherwise it has gone since
            entries.push_back({path / entry->d_name, fail_system(errno)});
        }
    }
    return entries;
}

Result<> copy_tree(const fs::path& from, const fs::path& to) {
    std::vector<Identity> inside;
    return copy_all(from, to, inside);
}

std::vector<FolderEntry> readable_entries(const fs::path& path, std::uint64_t max_entries) {
    return list_folder(path, max_entries).value_or(std::vector<FolderEntry>());
}

std::vector<fs::path> paths_in(const fs::path& folder) {
    std::vector<fs::path> paths;
    std::error_code error;
    for (fs::directory_iterator entry(folder.empty() ? "." : folder, error), end; !error && entry != end;
         entry.increment(error))
        paths.push_back(entry->path());
    return paths;
}

// --- Moving and deleting --------------------------------------------------------------------------

Result<> rename_path(const fs::path& from, const fs::path& to) {
    QV_TRY(check_path(from));
    QV_TRY(check_path(to));
    if (::rename(from.c_str(), to.c_str()) == 0) return {};
    const auto error = Error::from_system(errno);
    if (error.kind() == ErrorKind::not_found && path_exists(from, Links::keep)) {
        return fail("the folder of the new path does not exist");
    }
    return fail(error);
}

Result<> exchange_paths(const fs::path& a, const fs::path& b) {
    QV_TRY(check_path(a));
    QV_TRY(check_path(b));
    if (::renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) == 0) return {};
    if (errno != EINVAL) return fail_system(errno);
    return fail("this file system cannot exchange two folders in one step", ErrorKind::unsupported);
}

Result<> flush_folder(const fs::path& path) {
    QV_TRY(check_path(path));
    QV_TRY(auto opened, open_folder(path));
    // Some file systems cannot flush a folder and need not.
    if (::fsync(opened.get()) != 0 && errno != EINVAL) return fail_system(errno);
    return {};
}

Result<> remove_file(const fs::path& path) {
    QV_TRY(check_path(path));
    if (::unlink(path.c_str()) != 0) return fail_system(errno);
    return {};
}

Result<> remove_empty_folder(const fs::path& path) {
    QV_TRY(check_path(path));
    if (::rmdir(path.c_str()) != 0) return fail_system(errno);
    return {};
}

Result<> remove_tree(const fs::path& path) {
    QV_TRY(check_path(path));
    return remove_entry(AT_FDCWD, without_last_slashes(path).c_str(), max_levels);
}

// --- The rest -------------------------------------------------------------------------------------

Result<> link_file(const fs::path& existing, const fs::path& link) {
    QV_TRY(check_path(existing));
    QV_TRY(check_path(link));
    if (::link(existing.c_str(), link.c_str()) != 0) return fail_system(errno);
    return {};
}

Result<> link_path(const fs::path& target, const fs::path& link) {
    QV_TRY(check_path(target));
    QV_TRY(check_path(link));
    if (!target.is_absolute())
        return fail("a link needs an absolute path to lead to", ErrorKind::invalid_input);
    if (::symlink(target.c_str(), link.c_str()) != 0) return fail_system(errno);
    return {};
}

Result<> set_label(const fs::path& path, std::string_view name, const std::string& label) {
    QV_TRY(check_path(path));
    const std::string attribute = label_prefix + std::string(name);
    if (::lsetxattr(path.c_str(), attribute.c_str(), label.data(), label.size(), 0) != 0)
        return fail_system(errno);
    return {};
}

Result<std::string> read_label(const fs::path& path, std::string_view name) {
    QV_TRY(check_path(path));
    const std::string attribute = label_prefix + std::string(name);
    std::string label(XATTR_SIZE_MAX, '\0');
    const ssize_t size = ::lgetxattr(path.c_str(), attribute.c_str(), label.data(), label.size());
    if (size < 0) return fail_system(errno);
    label.resize(static_cast<std::size_t>(size));
    return label;
}

Result<> set_modified_now(const fs::path& path) {
    QV_TRY(check_path(path));
    if (::utimensat(AT_FDCWD, path.c_str(), nullptr, 0) != 0) return fail_system(errno);
    return {};
}

Result<std::uint64_t> free_space(const fs::path& path) {
    QV_TRY(check_path(path));
    struct statvfs disk {};
    if (uninterrupted([&] { return ::statvfs(path.c_str(), &disk); }) != 0) return fail_system(errno);
    return static_cast<std::uint64_t>(disk.f_bavail) * disk.f_frsize;
}

}  // namespace qv::platform
