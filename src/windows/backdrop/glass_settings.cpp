#include "src/windows/backdrop/glass_settings.h"

#include "base/numbers.h"
#include "base/text.h"
#include "platform/environment.h"
#include "src/home/switches.h"

namespace qv::windows {

std::string read_glass_mode_env() {
    const std::string mode = platform::environment_text("QVUI_GLASS").value_or("slang");
    return is_one_of(mode, "native", "dcomp", "off") ? "" : mode;
}

bool glass_mode_is_slang() { return read_glass_mode_env().starts_with("slang"); }

GlassSettings GlassSettings::from_environment() {
    const auto text = [](const char* variable) { return platform::environment_text(variable).value_or(""); };
    GlassSettings settings{.sync = !home::switch_is_off("QVUI_GLASS_SYNC")};
    if (const auto strip = parse_number<std::uint32_t>(text("QVUI_GLASS_STRIP"))) settings.strip = *strip;
    if (const auto keep = parse_number<std::uint64_t>(text("QVUI_GLASS_KEEP")))
        settings.keep = std::chrono::duration<std::uint64_t, std::milli>(*keep);
    return settings;
}

}  // namespace qv::windows
