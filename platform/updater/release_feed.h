// The list of a channel's published packages, "releases.CHANNEL.json":
//
//     {"Assets": [{"PackageId": "Quorvane2", "Version": "2.0.1", "Type": "Full",
//                  "FileName": "Quorvane2-2.0.1-full.qvpkg", "SHA1": "…", "SHA256": "…", "Size": 4711,
//                  "NotesMarkdown": "…", "NotesHtml": ""}, …]}
//
// Beside it lie the packages and "releases.CHANNEL.json.sig": an Ed25519 signature in hexadecimal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::platform {

// A package as the feed lists it. The texts are the feed's own and may be empty.
struct UpdatePackage {
    std::string package_id;
    std::string version;
    std::string type;  // "Full", or "Delta": what changed since the version before
    std::string file_name;
    std::string sha1;
    std::string sha256;
    std::uint64_t size = 0;
    std::string notes_markdown;
    std::string notes_html;

    bool is_full() const;
    bool is_delta() const;
};

inline constexpr std::size_t max_feed_bytes = std::size_t{1} << 20;

// "releases.CHANNEL.json"
std::string release_feed_name(std::string_view channel);

// What the signature covers. It names the channel, so that one channel's feed cannot pass for another's.
std::string signed_feed_message(std::string_view channel, std::string_view body);

// Whether a name stays inside its folder, on a disk and in a URL.
bool is_plain_file_name(std::string_view name);

// Reads a feed. Every entry must have a plain file name and, unless `package_id` is empty, be of that
// package.
Result<std::vector<UpdatePackage>> verify_release_entries(std::string_view body, std::string_view package_id);

std::string write_release_feed(std::span<const UpdatePackage> packages);

// Fails for an entry that has neither SHA-256 nor SHA-1: nothing would tie its file to the feed.
Result<> require_digest(const UpdatePackage& package);

// Whether a file is the one that the entry describes: by its size unless that is 0, and by SHA-256, or else
// SHA-1. ErrorKind::invalid_input when it is another.
Result<> verify_package_file(const UpdatePackage& package, const std::filesystem::path& file);

// The entry with the name, size and digests of this file.
Result<UpdatePackage> describe_package_file(UpdatePackage package, const std::filesystem::path& file);

}  // namespace qv::platform
