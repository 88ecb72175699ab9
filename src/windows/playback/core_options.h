// The options with which a core starts: what the interface wants, then what the player needs.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "src/windows/playback/core.h"

namespace qv::windows {

struct CoreOption {
    std::string name;
    std::string value;
    // The player's own wish: mpv may refuse it without harm.
    bool built_in = false;
};

struct CoreOptions {
    std::vector<CoreOption> list;  // to be set in this order; of a name that stands twice the last counts
    std::string sdr_transfer;      // `target-trc` for 8-bit sRGB: the interface's choice, or "auto"
};

// The interface chooses neither how the picture gets to the screen (vo, wid, gpu-api, gpu-context) nor the
// options that the player sets after it. The environment has the last word:
//     QVUI_SYNC=audio       the film follows the sound instead of the display
//     QVUI_SDR_TRC=srgb     `target-trc` for 8-bit sRGB
//     QVUI_MPV_EXTRA=a=1;b  further options, separated by ";"; one without "=" is skipped
CoreOptions core_options(const WantedOptions& wanted, const PlayerState& player);

// Set them: first all that mpv can take before Mpv::start, then the rest. Both fail at the first that the
// interface chose and mpv refuses.
Result<> set_options_before_start(Mpv& mpv, const CoreOptions& options);
Result<> set_options_after_start(Mpv& mpv, const CoreOptions& options);

// Whether QVUI_SYNC wants the film to follow the sound.
bool follows_sound();

// Appends the options of a switch, "NAME=VALUE;NAME=VALUE". A piece without "=" is skipped.
void add_extra_options(std::vector<CoreOption>& options, std::string_view extra);

}  // namespace qv::windows
