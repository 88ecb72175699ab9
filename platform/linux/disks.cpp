#include "platform/disks.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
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

std::chrono::system_clock::time_point time_from(const struct statx_timestamp& time) {
    return std::chrono::system_clock::time_point(std::chrono::seconds(time.tv_sec) +
                                                 std::chrono::nanoseconds(time.tv_nsec));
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

std::string identity_on_disk(const fs::path& path) { return file_on_disk(path).identity; }

FileOnDisk file_on_disk(const fs::path& path) {
    constexpr unsigned asked = STATX_INO | STATX_BTIME | STATX_CTIME | STATX_MNT_ID;
    struct statx info {};
    if (::statx(AT_FDCWD, path.c_str(), 0, asked, &info) != 0) return {};
    const bool is_encrypted = (info.stx_attributes & STATX_ATTR_ENCRYPTED) != 0;
    const std::uint64_t device = ::makedev(info.stx_dev_major, info.stx_dev_minor);  // less than 2^32
    FileOnDisk file{.volume = info.stx_mnt_id << 33 | device << 1 | (is_encrypted ? 1 : 0)};
    if ((info.stx_mask & STATX_BTIME) == 0) return file;
    // The disks of other systems give the time of writing for that of the last change, and a copy keeps it.
    file.changed = std::max(time_from(info.stx_btime), time_from(info.stx_ctime));
    if ((info.stx_attributes & STATX_ATTR_MOUNT_ROOT) == 0)
        file.identity =
            fmt::format("{}-{}.{:09}", info.stx_ino, info.stx_btime.tv_sec, info.stx_btime.tv_nsec);
    return file;
}

bool has_own_number(std::string_view disk) { return !disk.empty() && !disk.starts_with(' '); }

}  // namespace qv::platform
