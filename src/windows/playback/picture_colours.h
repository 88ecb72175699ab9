// Makes mpv draw in the colours that the display shows: as HDR10 or as 8-bit sRGB.
#pragma once

#include <optional>
#include <string>

#include "host/host.h"
#include "platform/clock.h"
#include "src/windows/playback/core_threads.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

// The options that make a core draw for `target`.
MpvOptions colour_options(const LayerTarget& target, const std::string& sdr_transfer);

class PictureColours {
public:
    explicit PictureColours(const CoreTask& task) : task_(task), player_(task.player) {}

    // To be called after every change of the display, of the viewer's choice and of the swap chain's colours,
    // and at the latest at the deadline that it returns.
    platform::Deadline follow(const host::DisplayInfo& display);

    // What mpv draws for since the last change; nothing before the first.
    const std::optional<LayerTarget>& applied() const { return applied_; }

private:
    platform::Deadline wait_for_swap_chain(LayerKind kind);
    void apply(const LayerTarget& target, const host::DisplayInfo& display);
    void confirm(const ConfirmedTarget& target);

    const CoreTask& task_;
    PlayerState& player_;
    std::optional<LayerTarget> applied_;
    std::string refused_;  // the options that mpv did not take at the last attempt
    std::optional<platform::Clock::time_point> waiting_since_;  // for a swap chain of the new kind
};

}  // namespace qv::windows
