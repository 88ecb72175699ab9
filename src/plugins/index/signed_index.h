// The catalogue's list of plugins. It is believed when a trusted key signed it and its sequence number is not
// below the highest that this data folder has seen, so that nobody can serve an old list again.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/signature.h"
#include "src/plugins/package/failure.h"

namespace qv::plugins {

// What is signed is this, followed by the index's bytes.
inline constexpr std::string_view index_signature_domain = "Quorvane2 plugin index v1\n";

struct Picture {
    std::string path;  // relative to the index
    std::string hash;
};

struct IndexEntry {
    std::string id;
    std::string version;
    std::string package;  // its address
    std::uint64_t size = 0;
    std::string hash;  // "sha256:" and the digest of the package's files
    std::string name;
    std::map<std::string, std::string> names;  // these two: by language
    std::map<std::string, std::string> description;
    std::optional<std::string> author;
    std::optional<std::string> glyph;
    std::optional<std::string> category;
    std::vector<std::string> hosts;
    bool user_hosts = false;
    std::vector<std::string> media_hosts;
    std::optional<Picture> avatar;
    std::optional<Picture> icon;
    std::optional<std::string> accent;
};

struct Index {
    std::uint64_t sequence = 0;
    std::vector<IndexEntry> plugins;
};

// The document alone, whoever wrote it.
FetchResult<Index> read_index(std::string_view document);

// The lowest sequence number that is still accepted. What a key that is no longer trusted signed sets none.
// Blocks on the disk.
FetchResult<std::uint64_t> read_sequence_floor(const std::filesystem::path& sequence_file,
                                               std::span<const Ed25519Key> keys);

// Checks the signature before anything is parsed, and records the sequence. Blocks; all threads and players
// take turns.
FetchResult<Index> verify_plugin_index(const std::filesystem::path& sequence_file, std::string_view document,
                                       std::string_view signature, std::span<const Ed25519Key> keys);

}  // namespace qv::plugins
