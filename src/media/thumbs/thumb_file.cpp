#include "src/media/thumbs/thumb_file.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "src/media/cache/little_endian.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

constexpr std::string_view magic = "7BTK";

}  // namespace

std::uint32_t ThumbFile::index_at(double position) const {
    return to_integer<std::uint32_t>(std::fmax(position, 0) / spacing + 0.5);
}

bool ThumbFile::has_pq_layers() const {
    return std::ranges::any_of(cells, [](const auto& cell) { return !cell.second.pq_jpeg.empty(); });
}

double storyboard_spacing(double duration) {
    if (!std::isfinite(duration)) duration = 0;
    return std::max(std::clamp(duration / 240, 0.25, 10.0), duration / max_storyboard_cells);
}

std::uint32_t storyboard_cell_count(double duration, double spacing) {
    return std::clamp(to_integer<std::uint32_t>(std::ceil(duration / spacing)), 1U, max_storyboard_cells);
}

Bytes thumb_file_prefix(std::string_view source) {
    LittleEndianWriter writer;
    writer.bytes(magic).counted<std::uint32_t>(cached_name(source));
    return std::move(writer).finish();
}

Bytes build_thumb_file(const ThumbFile& file) {
    LittleEndianWriter writer;
    writer.bytes(thumb_file_prefix(file.source));
    writer.number(static_cast<std::uint32_t>(file.cells.size())).number(file.spacing);
    for (const auto& [index, cell] : file.cells) {
        writer.number(index).number(cell.time).counted<std::uint32_t>(cell.jpeg).counted<std::uint32_t>(
            cell.pq_jpeg);
    }
    return std::move(writer).finish();
}

std::optional<ThumbFile> parse_thumb_file(ByteView bytes) {
    LittleEndianReader reader(bytes);
    if (reader.bytes(magic.size()).text() != magic) return std::nullopt;
    ThumbFile file{.source = std::string(reader.counted<std::uint32_t>().text())};
    const auto count = reader.number<std::uint32_t>();
    file.spacing = reader.number<double>();
    if (!is_valid_utf8(file.source) || !std::isfinite(file.spacing) || file.spacing <= 0) return std::nullopt;
    for (std::uint32_t record = 0; record < count && reader.ok(); ++record) {
        FramePictures& cell = file.cells[reader.number<std::uint32_t>()];
        cell.time = reader.number<double>();
        const ByteView jpeg = reader.counted<std::uint32_t>();
        const ByteView pq_jpeg = reader.counted<std::uint32_t>();
        cell.jpeg.assign(jpeg.begin(), jpeg.end());
        if (!pq_jpeg.empty()) cell.pq_jpeg.assign(pq_jpeg.begin(), pq_jpeg.end());
    }
    if (!reader.ok()) return std::nullopt;
    return file;
}

}  // namespace qv::media
