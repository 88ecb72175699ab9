#include "src/windows/playback/picture_colours.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/log.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Deadline;
using platform::log_line;

// How long the old colours may stay on a swap chain of the new kind, or the other way round.
constexpr auto swap_chain_timeout = 150ms;

std::string whole(double nits) { return fmt::format("{:.0f}", nits); }

}  // namespace

MpvOptions colour_options(const LayerTarget& target, const std::string& sdr_transfer) {
    const bool hdr = target.kind == LayerKind::hdr10;
    return {
        {"target-trc", hdr ? "pq" : sdr_transfer},
        {"target-prim", hdr ? "bt.2020" : "bt.709"},
        {"target-peak", hdr ? whole(target.peak) : "auto"},
        {"hdr-reference-white", hdr ? whole(target.sdr_white) : "auto"},
    };
}

Deadline PictureColours::follow(const host::DisplayInfo& display) {
    LayerTarget target = layer_target(player_, display);
    if (target.kind == LayerKind::undecided) return Deadline::never();
    if (target.kind == LayerKind::sdr) target = {.kind = LayerKind::sdr};
    if (target == applied_) {
        waiting_since_.reset();
        return Deadline::never();
    }
    if (applied_ && applied_->kind != target.kind) {
        const Deadline until = wait_for_swap_chain(target.kind);
        if (!until.is_never()) return until;
    }
    apply(target, display);
    return Deadline::never();
}

// Returns "never" when there is no need to wait any longer.
Deadline PictureColours::wait_for_swap_chain(LayerKind kind) {
    const auto now = Clock::now();
    if (!waiting_since_) {
        waiting_since_ = now;
        player_.render_signal.notify(Redraw::yes);
    }
    const bool confirmed = player_.picture.render_chain_kind == kind;
    if (!confirmed && now < *waiting_since_ + swap_chain_timeout) return *waiting_since_ + swap_chain_timeout;
    log_line("[quorvane mpv] layer target: the render thread on the new chain after {} ms{}",
             std::chrono::floor<std::chrono::milliseconds>(now - *waiting_since_).count(),
             confirmed ? "" : " (not confirmed)");
    waiting_since_.reset();
    return Deadline::never();
}

void PictureColours::confirm(const ConfirmedTarget& target) {
    if (const auto held = task_.lease.hold()) player_.picture.confirmed_mpv_target.set(target);
}

void PictureColours::apply(const LayerTarget& target, const host::DisplayInfo& display) {
    const bool hdr = target.kind == LayerKind::hdr10;
    const std::string sdr_transfer = player_.picture_options.get().sdr_transfer;
    confirm({});
    std::string refused;
    for (const auto& [name, value] : colour_options(target, sdr_transfer)) {
        if (!task_.mpv.set(name, value)) refused += (refused.empty() ? "" : ", ") + qv::quoted(name);
    }
    if (std::exchange(refused_, refused) != refused && !refused.empty()) {
        log_line("[quorvane mpv] layer target: mpv refused [{}]; tried again", refused);
    }
    if (!refused.empty()) return;
    const std::string colours =
        hdr ? fmt::format("HDR10, SDR white {}, peak {}", whole(target.sdr_white), whole(target.peak))
            : "8-bit sRGB, target-trc " + sdr_transfer;
    log_line(
        "[quorvane mpv] layer target: {} (display hdr {}, SDR white {} nits, peak {} nits, output choice "
        "{}; display from on_display_change)",
        colours, display.hdr, optional_text(display.sdr_white_nits), optional_text(display.peak_nits),
        player_.picture.sdr_output_chosen ? "SDR" : "Auto");
    confirm({target.kind, Clock::now()});
    applied_ = target;
}

}  // namespace qv::windows
