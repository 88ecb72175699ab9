// .torrent files (BEP 3, with BEP 12 tracker tiers, BEP 27 private torrents and BEP 47 file attributes).
//
//     QV_TRY(const Metainfo torrent, parse_metainfo(bytes));
//     for (const TorrentFile& file : torrent.info->files) create(folder / file.relative_path);
//
// This is the only reader of metainfo and the only place that names a torrent's files. What it accepts is
// consistent (the hashes match the lengths) and safe (no path leaves the folder that it is joined to).
// Reading takes about 50 ms for each MiB of file list, which is work for the blocking pool.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/result.h"
#include "engine/primitives/id160.h"
#include "engine/torrent/formats/lengths.h"

namespace qv::engine {

struct FileAttributes {
    bool padding = false;  // all zeros, and never on disk
    bool hidden = false;
    bool executable = false;
    bool symlink = false;
};

struct TorrentFile {
    // Plain names in UTF-8, long ones cut to 255 bytes. It does not begin with the torrent's name, but a
    // single file is called by that name, or "torrent-content" without one.
    std::filesystem::path relative_path;
    FileAttributes attributes;
    std::uint64_t offset = 0;  // of its first byte, with all files laid end to end
    std::uint64_t length = 0;
    // The pieces that hold its bytes: [first_piece, end_piece), which is empty for an empty file.
    std::uint32_t first_piece = 0;
    std::uint32_t end_piece = 0;
};

struct InfoDictionary {
    Id160 info_hash;
    Bytes bytes;  // bencoded, exactly as they were hashed

    // Decoded as the paths are; nothing when it is missing or empty. Beside a list of files it is a
    // stranger's text that nobody has checked as a path.
    std::optional<std::string> name;
    bool is_private = false;

    Lengths lengths;
    std::vector<Sha1Sum> piece_hashes;  // one for each piece
    std::vector<TorrentFile> files;     // at least one
};

struct Metainfo {
    std::shared_ptr<const InfoDictionary> info;
    // The tiers of "announce-list" in order or, when they are all empty, "announce". Any bytes; may repeat.
    std::vector<std::string> trackers;
};

// A name as it is on the disk: unchanged up to 255 bytes.
std::string shorten_name(const std::string& name);

// Reads a .torrent file.
Result<Metainfo> parse_metainfo(ByteView torrent_bytes);
// The same, but bytes that are no metainfo at all, unlike a torrent that is refused, fail under the context
// "error decoding torrent".
Result<Metainfo> decode_torrent_bytes(ByteView torrent_bytes);

// Reads an info dictionary alone, as peers send it.
Result<std::shared_ptr<const InfoDictionary>> parse_info_dictionary(Bytes info_bytes);

// A .torrent file around an info dictionary, with all trackers in one tier.
Bytes encode_metainfo(ByteView info_bytes, const std::vector<std::string>& trackers);

}  // namespace qv::engine
