#include "src/windows/tonemap/cell_tone_map.h"

#include <fmt/core.h>

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace qv::windows {

namespace {

std::string list_of(std::initializer_list<float> numbers) {
    std::string text;
    for (const float number : numbers) {
        text += (text.empty() ? "" : ", ") + shortest_decimal_with_point(number);
    }
    return "[" + text + "]";
}

std::string mastering_text(const CellToneMapRequest& request) {
    if (!request.primaries) return "as the container";
    const auto& [red, green, blue, white] = *request.primaries;
    return fmt::format("[{}, {}, {}, {}]", list_of({red.x, red.y}), list_of({green.x, green.y}),
                       list_of({blue.x, blue.y}), list_of({white.x, white.y}));
}

std::string text_of(const CellToneMapRequest& request, const ToneMapParams& params,
                    const std::optional<std::string>& missing) {
    return fmt::format(
        "{} (curve {:.0f} -> {:.0f} nits; source max-luma {:.0f} min-luma {:.4f} max-cll {:.0f} "
        "scene-max {}, mastering {}, target max {:.0f} min {:.4f}, tone-mapping {}, film {}, "
        "contrast recovery {}, gamut {}{})",
        params.identity ? "none"
        : params.gamut  ? "as mpv's, with its gamut map"
                        : "as mpv's",
        pq_to_nits(params.in_max), pq_to_nits(params.out_max), request.source_max_luma,
        request.source_min_luma, request.max_cll,
        list_of({request.scene_max[0], request.scene_max[1], request.scene_max[2]}), mastering_text(request),
        request.target_max, request.target_min, request.tone_mapping, shortest_decimal(request.film_strength),
        shortest_decimal(request.contrast_recovery), request.gamut_mapping_mode,
        missing ? "; NOT reproduced: " + *missing + ", the cells stay unmapped" : "");
}

void run_cell_tonemap(CellToneTable& pending) {
    const ToneMapTable& table = pending.get();
    const auto exact = std::ranges::count(table.cell_flags, true);
    const std::size_t cells = std::max<std::size_t>(table.cell_flags.size(), 1);
    platform::log_line("[qvui preview] cell tone map: table made in {:.1f} ms, {:.1f} % of it the model's",
                       table.build_ms, 100 * static_cast<double>(exact) / static_cast<double>(cells));
}

}  // namespace

const ToneMapTable& CellToneTable::get() {
    std::call_once(once_, [&] { table_ = build_tonemap_table(params_); });
    return table_;
}

std::optional<CellToneMapState> follow_tone_mapping(const Mpv& mpv, const LayerTarget& target,
                                                    const CellToneMapState& before) {
    CellToneMapState now{mpv.text("path").value_or(""), read_tone_mapping(mpv, target)};
    if (now.source_path == before.source_path && now.request == before.request) return std::nullopt;
    if (now.request) {
        ToneMapParams params = build_tonemap_curve(*now.request);
        const auto missing = tone_map_mismatch(*now.request);
        platform::log_line("[qvui preview] cell tone map: {}", text_of(*now.request, params, missing));
        if (!missing) now.table = std::make_shared<CellToneTable>(std::move(params));
    } else if (before.request) {
        platform::log_line("[qvui preview] cell tone map: none (not a PQ file drawn as PQ)");
    }
    if (now.table) {
        // Without a thread the first preview builds it.
        static_cast<void>(platform::start_detached_thread("cell-tonemap",
                                                          [table = now.table] { run_cell_tonemap(*table); }));
    }
    return now;
}

}  // namespace qv::windows
