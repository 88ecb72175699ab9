// The file that keeps the storyboard of one local film (".ktb").
//
//     "7BTK"   u32 length, source   u32 count   f64 spacing
//     count times:   u32 index   f64 frame time   u32 length, JPEG   u32 length, PQ JPEG
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "src/media/decode/picture.h"

namespace qv::media {

struct ThumbFile {
    std::string source;
    double spacing = 5;                            // cell i stands for i × spacing seconds
    std::map<std::uint32_t, FramePictures> cells;  // those made so far, by index

    // The index of the cell nearest to a position, whether there is such a cell or not.
    std::uint32_t index_at(double position) const;
    bool has_pq_layers() const;
    bool operator==(const ThumbFile&) const = default;
};

inline constexpr std::uint32_t max_storyboard_cells = 1000;

// 240 cells for a film, but between 0.25 s and 10 s apart, unless that makes more than the maximum.
double storyboard_spacing(double duration);
std::uint32_t storyboard_cell_count(double duration, double spacing);

Bytes build_thumb_file(const ThumbFile& file);
// Nothing for a file that is damaged anywhere.
std::optional<ThumbFile> parse_thumb_file(ByteView bytes);
// What every file of a source begins with.
Bytes thumb_file_prefix(std::string_view source);

}  // namespace qv::media
