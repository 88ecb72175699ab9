#include "platform/disks.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>

#include <cerrno>
#include <cstdint>
#include <string_view>
#include <system_error>

#include "platform/files.h"

namespace qv::platform {

namespace {

namespace fs = std::filesystem;

// Of the disk that is mounted at a folder. Empty for most network shares, of which a part may be away.
std::string number_of_disk(const fs::path& folder, const struct statx& info) {
    struct statfs disk {};
    if (::statfs(folder.c_str(), &disk) != 0) return "";
    const auto type = static_cast<std::uint32_t>(disk.f_type);
    const bool has_number = type == EXT4_SUPER_MAGIC || type == BTRFS_SUPER_MAGIC ||
                            type == OVERLAYFS_SUPER_MAGIC || type == TMPFS_MAGIC;
    if (has_number && disk.f_fsid.__val[0] != 0)
        return fmt::format("{:08x}{:08x}", static_cast<std::uint32_t>(disk.f_fsid.__val[0]),
                           static_cast<std::uint32_t>(disk.f_fsid.__val[1]));
    // Others tell the number of the device there, which the next disk may get.
    const std::string device =
        read_file(fmt::format("/run/udev/data/b{}:{}", info.stx_dev_major, info.stx_dev_minor)).value_or("");
    constexpr std::string_view name = "\nE:ID_FS_UUID=";
    const std::size_t at = device.find(name);
    if (at == device.npos) return "";
    return device.substr(at + name.size(), device.find('\n', at + 1) - at - name.size());
}

}  // namespace

std::string disk_of(const fs::path& path) {
    std::error_code unknown;
    fs::path place = fs::weakly_canonical(path, unknown);
    while (!unknown) {
        struct statx info {};
        if (::statx(AT_FDCWD, place.c_str(), 0, STATX_BASIC_STATS, &info) != 0 && errno != ENOENT) break;
        // At an encrypted file it ends at once.
        if ((info.stx_attributes & (STATX_ATTR_MOUNT_ROOT | STATX_ATTR_ENCRYPTED)) != 0)
            return number_of_disk(place, info) + ' ' + place.native();
        if (!place.has_relative_path()) break;
        place = place.parent_path();
    }
    return "";
}

std::string identity_on_disk(const fs::path& path) {
    struct statx info {};
    const bool is_known = ::statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &info) == 0 &&
                          (info.stx_mask & STATX_BTIME) != 0 &&
                          (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) == 0;
    if (!is_known) return "";
    return fmt::format("{}-{}.{:09}", info.stx_ino, info.stx_btime.tv_sec, info.stx_btime.tv_nsec);
}

bool has_own_number(std::string_view disk) { return !disk.empty() && !disk.starts_with(' '); }

}  // namespace qv::platform
