#include "src/windows/preview/cell_preview.h"

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <utility>

#include "base/text.h"
#include "src/media/color/pq_words.h"
#include "src/windows/preview/frame_dump.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

media::UnitRect part_of(const std::vector<double>& crop) {
    const auto at = [&](std::size_t index, double otherwise) {
        return index < crop.size() ? crop[index] : otherwise;
    };
    return {at(0, 0), at(1, 0), at(2, 1), at(3, 1)};
}

std::string comparable(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return lower_case(path);
}

// Null unless the file is the one that plays and its colours are changed.
std::shared_ptr<CellToneTable> tone_table_for(PlayerState& player, const std::string& path) {
    const CellToneMapState state = player.picture.cell_tone_map_state.get();
    if (!state.table || comparable(state.source_path) != comparable(path)) return nullptr;
    return state.table->get().lut.empty() ? nullptr : state.table;
}

void map_tones(media::PackedPixels& cell, const ToneMapTable& table, std::uint64_t number) {
    const double began = platform::now_ms();
    for (std::uint32_t& word : cell.words) word = mapped_pixel(table, word);
    const double now = platform::now_ms();
    trace_preview("t={:.0f}ms cell {} tone-mapped in {:.2f} ms ({}x{})", now, number, now - began,
                  cell.size.width, cell.size.height);
}

platform::Picture picture_of(const media::PackedPixels& cell) {
    const auto bytes = std::as_bytes(std::span(cell.words));
    return {{static_cast<int>(cell.size.width), static_cast<int>(cell.size.height)},
            platform::PixelFormat::rgb10a2,
            {bytes.begin(), bytes.end()}};
}

}  // namespace

Result<double> show_thumb_cell(PlayerState& player, PreviewLayer& layer, media::Storyboard& storyboard,
                               CellRequest request) {
    if (!mpv_core_hdr_active(player)) return fail("the picture is not shown as HDR");
    const std::string path = request.thumbnail.source;
    const PreviewTicket ticket = request.ticket;
    QV_TRY(const auto decoded,
           storyboard.decode_thumb_cell(std::move(request.thumbnail), request.position,
                                        ticket.exact ? media::Precision::exact : media::Precision::grid));
    QV_TRY(auto cell,
           media::pack_pq_cell_words(decoded.jpeg, part_of(request.crop), media::ChannelOrder::red_first));
    const std::string name =
        fmt::format("{}-{:.3f}", ticket.exact ? "thumbs-exact" : "cell", request.position);
    if (const auto file = dump_path(name + ".jpg")) dump_bytes(*file, decoded.jpeg);

    const auto table = tone_table_for(player, path);
    if (table && !layer.is_superseded(ticket)) map_tones(cell, table->get(), ticket.number);
    const platform::Picture picture = picture_of(cell);
    QV_TRY(layer.present_cell(picture, ticket));
    if (const auto file = dump_path(name + "-mapped.png"); file && table) dump_deep_frame(*file, picture);
    return decoded.time;
}

}  // namespace qv::windows
