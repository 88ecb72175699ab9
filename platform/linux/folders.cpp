#include "platform/folders.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <string>

#include <fmt/core.h>

#include "platform/environment.h"
#include "platform/files.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/random.h"

namespace qv::platform {

namespace {

std::optional<std::filesystem::path> folder_in(std::string_view variable) {
    auto value = environment_bytes(variable);
    if (!value) return std::nullopt;
    return std::filesystem::path(*std::move(value));
}

// After `su` or `sudo -E` the environment still names the folders of another user. A sandbox may lend this
// one for reading only.
bool is_own_writable_folder(const std::filesystem::path& folder) {
    struct stat info {};
    return ::stat(folder.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == ::geteuid() &&
           ::access(folder.c_str(), W_OK) == 0;
}

std::optional<uid_t> owner_of(const std::filesystem::path& path) {
    struct stat info {};
    if (::lstat(path.c_str(), &info) != 0) return std::nullopt;
    return info.st_uid;
}

// In a container, what the machine lends it may belong to somebody whom nobody there knows.
bool is_user(uid_t id) {
    passwd entry{};
    passwd* found = nullptr;
    std::array<char, 4096> buffer{};
    ::getpwuid_r(id, &entry, buffer.data(), buffer.size(), &found);
    return found != nullptr;
}

// Makes the folder, and makes sure that it is ours alone: in a place where everybody may write, somebody else
// could have made it first.
Result<std::filesystem::path> private_folder(std::filesystem::path folder) {
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) {
        return fail(Error::from_system(errno).with_context(folder.native()));
    }
    struct stat info {};
    if (::lstat(folder.c_str(), &info) != 0) {
        return fail(Error::from_system(errno).with_context(folder.native()));
    }
    if (!S_ISDIR(info.st_mode) || info.st_uid != ::geteuid()) {
        return fail(fmt::format("{} belongs to somebody else", folder.native()), ErrorKind::access_denied);
    }
    if ((info.st_mode & 0077) != 0 && ::chmod(folder.c_str(), 0700) != 0) {
        return fail(Error::from_system(errno).with_context(folder.native()));
    }
    return folder;
}

}  // namespace

std::optional<std::filesystem::path> roaming_folder() { return folder_in("APPDATA"); }

std::optional<std::filesystem::path> local_folder() { return folder_in("LOCALAPPDATA"); }

void name_user_folders() {
    if (roaming_folder() || local_folder()) return;
    if (const auto data = xdg::data_home()) set_environment("APPDATA", data->native());
    if (const auto cache = xdg::cache_home()) set_environment("LOCALAPPDATA", cache->native());
}

Result<std::filesystem::path> temporary_folder() {
    const auto common = xdg::absolute_folder_in("TMPDIR").value_or("/tmp");
    auto shared = private_folder(common / fmt::format("quorvane2-{}", ::geteuid()));
    const auto local = local_folder();
    if (shared || !local) return shared;
    // Neither somebody who took that name first nor a TMPDIR that is gone shall keep the player from
    // starting.
    const auto own = *local / "app.quorvane2";
    QV_TRY(create_folders(own, Access::owner_only));
    return private_folder(own / "run");
}

Result<std::filesystem::path> runtime_folder() {
    if (auto session = xdg::absolute_folder_in("XDG_RUNTIME_DIR");
        session && is_own_writable_folder(*session)) {
        return private_folder(*session / "quorvane2");
    }
    return temporary_folder();
}

std::filesystem::path path_through_renames(const std::filesystem::path& folder) {
    const int held = ::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    return held < 0 ? folder : std::filesystem::path("/proc/self/fd") / std::to_string(held);
}

bool was_made_by_user(const std::filesystem::path& folder) {
    const auto owner = owner_of(folder);
    if (!owner || owner == ::geteuid()) return owner.has_value();
    const auto fresh = folder.parent_path() / (".owner-" + random_hex(8));
    if (!create_folder(fresh)) return false;
    const bool is_same = owner_of(fresh) == owner;
    static_cast<void>(remove_empty_folder(fresh));
    return is_same;
}

bool is_closed_to_root(const std::filesystem::path& folder) {
    if (::geteuid() != 0) return false;
    struct stat info {};
    auto existing = folder;
    while (::stat(existing.c_str(), &info) != 0) {
        if (errno == EACCES) return true;  // a FUSE disk may let in nobody but its user
        if (!existing.has_relative_path()) return false;
        existing = existing.parent_path();
    }
    return info.st_uid != 0 && is_user(info.st_uid);
}

}  // namespace qv::platform
