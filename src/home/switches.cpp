#include "src/home/switches.h"

#include <string>

#include "base/numbers.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/log.h"

namespace qv::home {

bool switch_is_on(std::string_view variable) { return platform::environment_text(variable) == "1"; }

bool switch_is_off(std::string_view variable) { return platform::environment_text(variable) == "0"; }

std::uint8_t rz_sync_level() {
    static const std::uint8_t level =
        parse_number<std::uint8_t>(platform::environment_text("QVUI_RZ_SYNC").value_or("")).value_or(2);
    return level;
}

bool glass_log_on() {
    static const bool on = platform::environment_text("QVUI_GLASS_LOG").has_value();
    return on;
}

bool osc_log_on() {
    static const bool on = [] {
        const auto wished = [](std::string_view variable) {
            const std::string text = platform::environment_text(variable).value_or("");
            return !text.empty() && text != "0";
        };
        return wished("QVUI_GLASS_LOG") || wished("QVUI_OSC_LOG");
    }();
    return on;
}

void log_start_mark(std::string_view name) {
    static const bool on = switch_is_on("QVUI_GLASS_START_LOG");
    if (!on) return;
    platform::log_line("[start] {:.1f} {}", platform::now_ms(), name);
}

}  // namespace qv::home
