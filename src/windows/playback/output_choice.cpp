#include "src/windows/playback/output_choice.h"

#include "platform/log.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

std::string_view output_choice_text(bool sdr) {
    return sdr ? "SDR (tone-mapped, 8-bit sRGB)" : "Auto (HDR where the display is in HDR)";
}

void choose_output(PlayerState& player, std::string_view value) {
    if (value.empty()) return;
    const bool sdr = value == "no";
    if (player.picture.sdr_output_chosen.exchange(sdr) == sdr) return;
    platform::log_line("[qvui hdr] output choice: {}", output_choice_text(sdr));
    player.control_signal.notify();
}

void follow_output_choice(const CoreTask& task) {
    const std::string choice = task.mpv.text(output_choice_option).value_or("");
    if (const auto held = task.lease.hold()) choose_output(task.player, choice);
}

}  // namespace qv::windows
