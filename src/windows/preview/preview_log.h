// The lines that previews write to the log.
#pragma once

#include <fmt/core.h>

#include <chrono>
#include <string>
#include <utility>

#include "base/numbers.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

template <class... Values>
void log_preview(fmt::format_string<Values...> format, Values&&... values) {
    platform::log_line("[qvui preview] {}", fmt::format(format, std::forward<Values>(values)...));
}

// Only while QVUI_PREVIEW_LOG is set.
template <class... Values>
void trace_preview(fmt::format_string<Values...> format, Values&&... values) {
    if (platform::environment_bytes("QVUI_PREVIEW_LOG")) log_preview(format, std::forward<Values>(values)...);
}

inline double in_ms(platform::Clock::duration span) {
    return std::chrono::duration<double, std::milli>(span).count();
}
inline double in_seconds(platform::Clock::duration span) {
    return std::chrono::duration<double>(span).count();
}

inline std::string display_text(const LayerTarget& display) {
    return fmt::format("Display {{ hdr: {}, white: {}, peak: {} }}", display.kind == LayerKind::hdr10,
                       shortest_decimal_with_point(display.sdr_white),
                       shortest_decimal_with_point(display.peak));
}

}  // namespace qv::windows
