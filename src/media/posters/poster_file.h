// The two files that a poster id can have: its picture (".qvp"), or the marker that its source gave none
// (".qvx").
//
//     "QVP3"   u16 length, source   JPEG
//     "QVX1"   u16 length, source   u64 size   u8 1   i128 modification time in nanoseconds
//
// They name their source so that they can be found when it is forgotten: a link by its marks alone
// (without_secrets in src/media/cache/link_marks.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "platform/files.h"

namespace qv::media {

// A source file as it was at one moment.
struct PosterFileKey {
    PosterFileKey(std::string path, const platform::FileInfo& info);

    std::string source;
    std::uint64_t size;
    std::int64_t modified_ns;  // since 1970, in steps of 100

    auto operator<=>(const PosterFileKey&) const = default;
};

enum class PosterFileKind : std::uint8_t { picture, marker };

// Points into the bytes that it was parsed from.
struct PosterFile {
    PosterFileKind kind;
    std::string_view source;  // cut to 65,535 bytes
    ByteView payload;
};

Bytes build_poster_file(const PosterFile& file);
Bytes build_marker_file(const PosterFileKey& key);
std::optional<PosterFile> parse_poster_file(ByteView bytes);

// Whether the posters of a source count as those of a link.
bool is_network_source(std::string_view source);

}  // namespace qv::media
