// Telling files and disks apart, for whoever looks for a file that has gone: it may have been moved or
// deleted, or its disk is away.
//
//     const std::string disk = disk_of(film);
//     …
//     const bool has_left = !path_exists(film) && disk_of(film) == disk;
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace qv::platform {

// The disk's own number and the folder where it is mounted: "14310bf5f5b62729 /media/ada/Films". What has
// gone counts as lying where the nearest folder above it does. Where folders are encrypted one by one, and
// may be locked, this is never the same as while the file was there. Empty when nobody knows. Blocks on the
// disk.
std::string disk_of(const std::filesystem::path& path);

// What tells a file or folder for as long as it lies on its disk, under whatever name and with whatever
// content: its number there, and when it was made. Empty when the disk does not know, and for where a disk is
// mounted.
std::string identity_on_disk(const std::filesystem::path& path);

struct FileOnDisk {
    std::string identity;      // as above
    std::uint64_t volume = 0;  // files are renamed within one, and copied from one to another
    // When it was made there, or last written or renamed. The folders above it may have moved since. The far
    // future when the disk does not know.
    std::chrono::system_clock::time_point changed = std::chrono::system_clock::time_point::max();
};
FileOnDisk file_on_disk(const std::filesystem::path& path);

// Otherwise another disk that is mounted there later may look the same.
bool has_own_number(std::string_view disk);

}  // namespace qv::platform
