#include "src/windows/playback/hdr_choice.h"

#include "platform/log.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

std::string_view hdr_choice_text(bool sdr) {
    return sdr ? "SDR (tone-mapped, 8-bit sRGB)" : "Auto (HDR where the display is in HDR)";
}

void choose_hdr(PlayerState& player, std::string_view value) {
    if (value.empty()) return;
    const bool sdr = value == "no";
    if (player.picture.sdr_output_chosen.exchange(sdr) == sdr) return;
    platform::log_line("[qvui hdr] output choice: {}", hdr_choice_text(sdr));
    player.control_signal.notify();
}

void follow_hdr_choice(const CoreTask& task) {
    const std::string choice = task.mpv.text(hdr_choice_option).value_or("");
    if (const auto held = task.lease.hold()) choose_hdr(task.player, choice);
}

}  // namespace qv::windows
