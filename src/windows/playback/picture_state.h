// What the threads of the playback engine and the commands tell one another about the picture. There is one
// such record for the window; it outlives every core.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "platform/clock.h"
#include "platform/geometry.h"
#include "platform/locked.h"
#include "src/windows/layer/video_layout.h"
#include "src/windows/tonemap/cell_tone_map.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

// The colours that mpv draws for now. `since` is empty while its options are being changed.
struct ConfirmedTarget {
    LayerKind kind = LayerKind::undecided;
    std::optional<platform::Clock::time_point> since;
    bool operator==(const ConfirmedTarget&) const = default;
};

// What became of mpv's frames since the process started.
struct RenderStats {
    std::atomic<std::uint64_t> presented = 0;
    std::atomic<std::uint64_t> present_errors = 0;
    std::atomic<std::uint64_t> render_errors = 0;
    std::atomic<std::uint64_t> slot_timeouts = 0;  // the window did not give a buffer back in time
    std::atomic<std::uint64_t> skipped = 0;        // repeats, and frames that nobody could have seen
    std::atomic<std::uint64_t> swap_chains = 0;    // made, each for another size or other colours
    std::atomic<platform::Size> swap_chain_size{};
    // What FramePacer (src/windows/pace/frame_pacing.h) reported.
    std::atomic<std::uint64_t> slots = 0;
    std::atomic<std::uint64_t> lost_refreshes = 0;
    std::atomic<std::uint64_t> late_slots = 0;
};

struct PictureState {
    // --- Written by the thread that follows mpv's parameters ("mpv-control") ---

    // The film's size on a display with square pixels, after rotation; empty while there is no picture.
    std::atomic<platform::Size> size{};
    platform::Locked<VideoLayout> layout;
    platform::Locked<ConfirmedTarget> confirmed_mpv_target;
    platform::Locked<CellToneMapState> cell_tone_map_state;
    // The viewer wants everything as SDR. Set at the core's start and by the interface as well.
    std::atomic<bool> sdr_output_chosen = false;
    // mpv blends neighbouring frames, so no two that it draws are the same.
    std::atomic<bool> frame_blending_active = false;

    // --- Written by the render thread ("mpv-render") ---

    // The colours of the swap chain that it presents on. After a change it notifies
    // PlayerState::control_signal, because mpv's colours wait for it.
    std::atomic<LayerKind> render_chain_kind = LayerKind::undecided;
    // It draws in memory, where there is no HDR. Notifies control_signal as well.
    std::atomic<bool> in_memory = false;
    // Frames presented since playback last began or went on, counted while `presents_counting`.
    std::atomic<std::uint32_t> picture_present_count = 0;

    RenderStats render_stats;

    // --- Written by the thread that hands on mpv's events ("mpv-events") ---

    // From the first frame of a file to the next file. A new file also sets `picture_present_count` to 0.
    std::atomic<bool> presents_counting = false;
    // Playback has begun or gone on since the render thread last cleared this; kept for start marks alone.
    std::atomic<bool> restarted = false;
};

}  // namespace qv::windows
