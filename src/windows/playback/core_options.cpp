#include "src/windows/playback/core_options.h"

#include <fmt/core.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "base/text_parsing.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "src/windows/mpv/cookie_file.h"
#include "src/windows/mpv/crash_guard.h"
#include "src/windows/mpv/mpv_values.h"
#include "src/windows/mpv/video_crop.h"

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

bool opens_window(const CoreOption& option) {
    return option.name == "force-window" && option.value == "immediate";
}

Result<> set_option(Mpv& mpv, const CoreOption& option, const std::string& value) {
    QV_TRY(const std::string text, with_cookie_file(option.name, value));
    const std::string_view reason = crash_reason({"set", option.name, text});
    if (!option.built_in && !reason.empty())
        return fail(fmt::format("Failed to set option '{}' to '{}': {}", option.name, text, reason));
    const Result<> set = mpv.set(option.name, text);
    if (set || !option.built_in) return set;
    platform::log_line("[quorvane mpv] {}", set.error().message());
    return {};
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

Result<> set_options_before_start(Mpv& mpv, const CoreOptions& options) {
    for (const CoreOption& option : options.list) {
        // A filter may have to do its work, which takes a core that has started.
        if (option.name == video_crop_option) continue;
        // mpv would open the window in the middle of its start, where the viewer's mpv.conf may have named
        // another output.
        QV_TRY(set_option(mpv, option, opens_window(option) ? "yes" : option.value));
    }
    return {};
}

Result<> set_options_after_start(Mpv& mpv, const CoreOptions& options) {
    // mpv has just read the mpv.conf in the configuration folder, and is about to open a window.
    const auto output =
        std::ranges::find(options.list.rbegin(), options.list.rend(), "vo", &CoreOption::name);
    if (mpv.text("vo") != output->value) QV_TRY(mpv.set("vo", output->value));

    const auto is_overridden = [&](const CoreOption& option) {
        return std::any_of(&option + 1, std::to_address(options.list.end()),
                           [&](const CoreOption& later) { return later.name == option.name; });
    };
    for (const CoreOption& option : options.list) {
        if (option.name == video_crop_option || (opens_window(option) && !is_overridden(option)))
            QV_TRY(set_option(mpv, option, option.value));
    }
    return {};
}

}  // namespace qv::windows
