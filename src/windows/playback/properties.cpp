#include "src/windows/playback/properties.h"

#include <fmt/core.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "src/home/logs/mpv_log.h"
#include "src/windows/mpv/cookie_file.h"
#include "src/windows/mpv/crash_guard.h"
#include "src/windows/mpv/mpv_values.h"
#include "src/windows/mpv/software_filters.h"
#include "src/windows/mpv/video_crop.h"
#include "src/windows/playback/bounded_calls.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/environment_proxy.h"
#include "src/windows/playback/hdr_choice.h"
#include "src/windows/playback/kept_force_window.h"

namespace qv::windows {

namespace {

// The player's own, for when mpv hangs.
constexpr std::string_view known_playlist = "known-playlist";

// What a muted player sets instead of the interface's value.
const char* muted_value(std::string_view property) {
    if (property == "mute") return "yes";
    if (property == "volume") return "0";
    if (property == "ao") return "null";
    return nullptr;
}

bool would_be_heard(std::string_view command, const JsonArray& arguments) {
    return is_one_of(command, "add", "set", "cycle", "multiply", "cycle-values") && !arguments.empty() &&
           arguments[0].is_text() &&
           is_one_of(arguments[0].text(), "ao", "mute", "volume", "ao-mute", "ao-volume");
}

void keep_for_previews(PlayerState& player, const std::string& name, const std::string& value) {
    if (name == "hwdec") {
        player.picture_options.with([&](PictureOptions& kept) { kept.hwdec = value; });
    } else if (is_render_affecting_property(name)) {
        player.picture_options.with([&](PictureOptions& kept) {
            std::erase_if(kept.options, [&](const auto& option) { return option.first == name; });
            kept.options.emplace_back(name, value);
        });
        if (player.preview_host) player.preview_host->set_option(name, value);
    }
}

// What replaces or ends the film.
bool ends_film(std::string_view command) {
    return is_one_of(command, "stop", "loadfile", "loadlist", "playlist-next", "playlist-prev",
                     "playlist-play-index");
}

// Empty where mpv does not answer or does not know it.
std::string text_of(BoundedCalls& calls, const std::string& property) {
    Json text;
    calls.get(property, MPV_FORMAT_STRING,
              [&](const void* value) { text = mpv_value_to_json(MPV_FORMAT_STRING, value); });
    return text.is_text() ? text.text() : "";
}

// Also with a libmpv that has no such property (src/windows/mpv/video_crop.h).
std::string crop_of(BoundedCalls& calls) {
    const std::string crop = text_of(calls, std::string(video_crop_option));
    return crop.empty() ? crop_in_filters(text_of(calls, "vf")) : crop;
}

// To the interface the crop is neither a filter nor a matter of the decoder, though it may be both. What must
// be set again after a change of `option`:
std::string crop_lost_with(std::string_view option, BoundedCalls& calls) {
    return is_one_of(option, "vf", "hwdec") ? crop_of(calls) : "";
}

// Keys and commands may have chosen another one since the interface did. To be called before a crop has it
// copy its frames, so that it can be restored afterwards.
void keep_decoder(PlayerState& player, const std::string& hwdec) {
    if (!hwdec.empty()) keep_for_previews(player, "hwdec", hwdec);
}

// The interface may have set this option by another of its names, or by a command such as "cycle-values".
Result<> follow_force_window(PlayerState& player, std::string_view changed, BoundedCalls& calls) {
    const std::string option = KeptForceWindow::option;
    if (!changed.ends_with(option) || text_of(calls, option) != "no") return {};
    return set_mpv_property(player, option, Json("no"));
}

// Where the picture lies is worked out from this value before mpv can be asked for it again.
void follow_keepaspect(PlayerState& player, std::string_view command, const JsonArray& arguments) {
    if (command != "set" || arguments.size() < 2) return;
    if (arguments[0] != Json("keepaspect") || !arguments[1].is_text()) return;
    player.picture.layout.with([&](VideoLayout& layout) {
        ++layout.keepaspect_generation;
        layout.keepaspect = arguments[1].text() != "no";
    });
}

}  // namespace

Result<Json> get_mpv_property(PlayerState& player, const std::string& name, const std::string& format) {
    QV_TRY(const auto calls, lock_mpv_calls(player));
    QV_TRY(refuse_nul(name));
    if (name == known_playlist) {
        const std::string playlist = player.playlist.text();
        return playlist.empty() ? Json() : Json(text_for_interface(playlist));
    }
    const mpv_format wanted = mpv_format_of(format);
    if (name == KeptForceWindow::option) {
        QV_TRY(const auto kept, lock_kept_force_window(player));
        if (kept->stands_for_no(text_of(*calls, name)))
            return wanted == MPV_FORMAT_FLAG ? Json(false) : Json("no");
    }
    Json json;
    const int code =
        calls->get(name, wanted, [&](const void* value) { json = mpv_value_to_json(wanted, value); });
    if (code == MPV_ERROR_PROPERTY_NOT_FOUND && name == video_crop_option) return Json(crop_of(*calls));
    if (code < 0) return fail(fmt::format("Failed to get property '{}': {}", name, calls->error_text(code)));
    return without_software_filters(name, std::move(json));
}

Result<> set_mpv_property(PlayerState& player, const std::string& name, const Json& value) {
    QV_TRY(const auto calls, lock_mpv_calls(player));
    const char* muted = player.muted ? muted_value(name) : nullptr;
    QV_TRY(const std::string text,
           with_cookie_file(name, muted ? muted : mpv_value_text(value).value_or("")));
    QV_TRY(refuse_nul(name));
    QV_TRY(refuse_nul(text));
    if (const std::string_view reason = crash_reason({"set", name, text}); !reason.empty())
        return fail(fmt::format("Failed to set property '{}' to '{}': {}", name, text, reason));
    const std::string crop = crop_lost_with(name, *calls);
    const bool crops = name == video_crop_option;
    if (crops && crop_of(*calls).empty()) keep_decoder(player, text_of(*calls, "hwdec"));
    const auto set = [&]() -> Result<int> {
        if (name != KeptForceWindow::option) return calls->set(name, text);
        QV_TRY(const auto kept, lock_kept_force_window(player));
        return kept->choose(text, *calls);
    };
    QV_TRY(const int code, set());
    if (code < 0) {
        return fail(
            fmt::format("Failed to set property '{}' to '{}': {}", name, text, calls->error_text(code)));
    }
    if (!crop.empty()) calls->set(std::string(video_crop_option), crop);
    const std::string hwdec = player.picture_options.get().hwdec;
    if (crops && crop_of(*calls).empty() && text_of(*calls, "hwdec") != hwdec) calls->set("hwdec", hwdec);
    keep_for_previews(player, name, text);
    if (name == hdr_choice_option) choose_hdr(player, text);
    return name == KeptForceWindow::option ? Result<>() : follow_force_window(player, name, *calls);
}

Result<> run_mpv_command(PlayerState& player, const std::string& name, const JsonArray& arguments) {
    QV_TRY(const auto mpv, lock_mpv_core(player));
    if (player.preview_host && ends_film(name)) player.preview_host->release();
    if (player.muted && would_be_heard(name, arguments)) return {};

    std::vector<std::string> words{name};
    for (const Json& argument : arguments) {
        if (auto text = mpv_value_text(argument)) words.push_back(*std::move(text));
    }
    if (words.size() == 1 && name == "keyup") words.emplace_back();  // all keys: mpv would crash without it
    // mpv's own command may know no crop, and would take its output away.
    if (name == "set" && words.size() == 3 && is_one_of(words[1], video_crop_option, KeptForceWindow::option))
        return set_mpv_property(player, words[1], Json(words[2]));
    QV_TRY(use_cookie_files(words));
    QV_TRY(const auto calls, lock_mpv_calls(player));
    const auto failure = [&](int code) {
        return fail(fmt::format("mpv command '{}' failed: {}", name, calls->error_text(code)));
    };
    if (words.size() > 1 && is_one_of(name, "sub-add", "audio-add", "video-add")) {
        // The bypass waits for as long as mpv does.
        if (const int code = calls->command({"ignore"}); code < 0) return failure(code);
        bypass_proxy_for_torrent(*mpv, words[1]);
    }
    const auto ask = [&](const char* property) { return text_of(*calls, property); };
    if (const std::string_view reason = crash_reason(words, ask); !reason.empty())
        return fail(fmt::format("mpv command '{}' failed: {}", name, reason));
    std::vector<const char*> pointers;
    for (const std::string& word : words) {
        QV_TRY(refuse_nul(word));
        pointers.push_back(word.c_str());
    }
    const std::string crop = crop_lost_with(name == "vf" || words.size() < 2 ? name : words[1], *calls);
    if (name == "loadlist" && words.size() > 1) home::note_name(words[1]);
    const bool loads = is_one_of(name, "loadfile", "loadlist");
    if (loads) player.playlist.begin_load();
    const int code = calls->command(std::move(pointers));
    if (loads) player.playlist.end_load();
    if (code < 0) return failure(code);
    if (!crop.empty()) calls->set(std::string(video_crop_option), crop);
    follow_keepaspect(player, name, arguments);
    return words.size() < 2 ? Result<>() : follow_force_window(player, words[1], *calls);
}

}  // namespace qv::windows
