#include "src/windows/playback/core_options.h"

#include <algorithm>
#include <string_view>

#include "base/text_parsing.h"
#include "platform/environment.h"
#include "src/windows/mpv/mpv_values.h"

namespace qv::windows {

namespace {

bool is_reserved(std::string_view name) {
    return name == "vo" || name == "wid" || name == "gpu-api" || name == "gpu-context";
}

std::string choose_sdr_transfer(const std::vector<CoreOption>& options) {
    if (auto text = platform::environment_text("QVUI_SDR_TRC")) return *std::move(text);
    for (auto option = options.rbegin(); option != options.rend(); ++option) {
        if (option->name == "target-trc" && option->value != "linear") return option->value;
    }
    return "auto";
}

}  // namespace

void add_extra_options(std::vector<CoreOption>& options, std::string_view extra) {
    while (!extra.empty()) {
        const std::string_view entry = take_until(extra, ';');
        const std::size_t sign = entry.find('=');
        if (sign == std::string_view::npos) continue;
        options.push_back({std::string(entry.substr(0, sign)), std::string(entry.substr(sign + 1))});
    }
}

bool follows_sound() { return platform::environment_text("QVUI_SYNC") == "audio"; }

CoreOptions core_options(const WantedOptions& wanted, const PlayerState& player) {
    std::vector<CoreOption> options;
    for (const auto& [name, value] : wanted) {
        auto text = mpv_value_text(value);
        if (text && !is_reserved(name)) options.push_back({name, *std::move(text)});
    }
    std::string sdr_transfer = choose_sdr_transfer(options);

    const auto add = [&](const char* name, std::string value) {
        options.push_back({name, std::move(value), true});
    };
    add("vo", player.threads.render ? "libmpv" : "null");
    add("hdr-compute-peak", "no");
    add("video-sync", follows_sound() ? "audio" : "display-resample");
    add("target-trc", sdr_transfer);
    add("target-prim", "bt.709");
    add("target-peak", "auto");
    const auto is_stats = [](const CoreOption& option) { return option.name == "load-stats-overlay"; };
    if (std::ranges::none_of(options, is_stats)) add("load-stats-overlay", "no");
    if (player.muted) {
        add("ao", "null");
        add("mute", "yes");
        add("volume", "0");
    }
    add_extra_options(options, platform::environment_text("QVUI_MPV_EXTRA").value_or(""));
    return {std::move(options), std::move(sdr_transfer)};
}

}  // namespace qv::windows
