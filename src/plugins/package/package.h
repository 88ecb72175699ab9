// A plugin's files, read from a ".qvplugin" (a ZIP archive) or from a folder.
//
// Only "plugin.json", "main.js" and "locales/<tag>.json" are read, each up to its limit, and no name from an
// archive ever becomes a path. Reading changes nothing; any thread, blocking on the disk.
#pragma once

#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "src/plugins/package/locales.h"
#include "src/plugins/package/manifest.h"

namespace qv::plugins {

inline constexpr std::size_t max_package_bytes = 16 * 1024 * 1024;
inline constexpr std::string_view package_extension = ".qvplugin";

struct PluginPackage {
    Manifest manifest;
    PackageFiles files;

    const std::string& script() const { return files.at("main.js"); }
};

// What links and the catalogue promise, and the viewer approves: a SHA-256 of the files, however they were
// packed. 64 lower-case hexadecimal digits.
std::string files_digest_hex(const PackageFiles& files);

// The files may also lie in one folder at the top of the archive.
Result<PluginPackage> read_package_archive(ByteView archive);

Result<PluginPackage> read_plugin_folder(const std::filesystem::path& folder, HostRules rules);

// An archive or a folder, under the rules for published plugins.
Result<PluginPackage> read_plugin_package(const std::filesystem::path& path);

}  // namespace qv::plugins
