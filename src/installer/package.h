// One version of the program with all its files.
//
// A package file is a tar archive, compressed (compression.h). The archive holds plain files alone, among
// them "manifest.json", the program that it names, and the helper. The same files always make the same
// archive.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/updater/installation.h"

namespace qv::installer {

struct PackedFile {
    std::string content;
    bool executable = false;

    bool operator==(const PackedFile&) const = default;
};

// By their relative paths: "resources/icon.png".
using PackedFiles = std::map<std::string, PackedFile>;

struct Package {
    platform::PackageManifest manifest;
    PackedFiles files;
};

// Everything in a folder and below it, links followed.
Result<PackedFiles> read_files(const std::filesystem::path& folder);

// Makes the folder, which must not exist, and returns once all of it lies on the disk itself.
Result<> write_files(const PackedFiles& files, const std::filesystem::path& folder);

Result<std::string> write_archive(const PackedFiles& files);

// Refuses an archive with a name that would leave its folder, with anything but plain files, or without the
// three files that every package needs.
Result<Package> read_archive(ByteView archive);

// The uncompressed archive in a package file.
Result<std::string> load_archive(const std::filesystem::path& package_file);

}  // namespace qv::installer
