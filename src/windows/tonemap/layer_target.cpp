#include "src/windows/tonemap/layer_target.h"

#include <cmath>
#include <optional>

#include "base/numbers.h"
#include "platform/environment.h"
#include "src/home/switches.h"

namespace qv::windows {

LayerTarget decide_layer_target(const host::DisplayInfo& display, bool sdr_forced) {
    LayerTarget target;
    if (!display.known) return target;
    const bool hdr = display.hdr && !sdr_forced && !home::switch_is_on("QVUI_LAYER_SDR");
    target.kind = hdr ? LayerKind::hdr10 : LayerKind::sdr;

    // Less is no white that a person would watch by: the display reports nonsense.
    if (display.sdr_white_nits >= 40.0F) target.sdr_white = std::round(*display.sdr_white_nits);

    std::optional<double> peak = parse_decimal(platform::environment_text("QVUI_LAYER_PEAK").value_or(""));
    if (!peak && display.peak_nits) peak = *display.peak_nits;
    if (peak >= target.sdr_white) target.peak = std::round(*peak);
    return target;
}

}  // namespace qv::windows
