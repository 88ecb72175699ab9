#include "src/windows/playback/load_hooks.h"

#include <fmt/core.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <thread>
#include <utility>

#include "base/json.h"
#include "base/numbers.h"
#include "host/module.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/indirect_sources.h"
#include "src/media/private_media.h"
#include "src/windows/playback/adverts.h"
#include "src/windows/playback/environment_proxy.h"
#include "src/windows/playback/kept_force_window.h"
#include "src/windows/playback/kept_place.h"
#include "src/windows/playback/kept_tracks.h"
#include "src/windows/playback/link_search.h"
#include "src/windows/playback/neighbour_files.h"
#include "src/windows/playback/tagged_subtitles.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

void tell_interface(const CoreTask& task, JsonObject payload) {
    if (const auto held = task.lease.hold()) host::emit_module_event("mpv", "event", std::move(payload));
}

void tell_of_delay(const CoreTask& task, Json reason) {
    tell_interface(task, {{"event", "load-delayed"}, {"error", std::move(reason)}});
}

// mpv would wait for the thread that opens the film (src/library_threads.cpp) and answer nobody meanwhile.
// Here the film can still be left.
void wait_for_free_thread(const CoreTask& task) {
    bool told = false;
    for (; !platform::check_for_free_thread(); std::this_thread::sleep_for(100ms)) {
        if (task.mpv.flag("playback-abort")) return;
        if (std::exchange(told, true)) continue;
        const char* reason = "the system starts no further thread until others end";
        platform::log_warn("mpv", "a film waits: {}", reason);
        tell_of_delay(task, reason);
    }
    if (told) tell_of_delay(task, nullptr);
}

void prepare_load(const Mpv& mpv) {
    const std::string source = mpv.text("path").value_or("");
    media::note_opened_source(source);
    home::hide_in_mpv_logs_if_private(source);
    bypass_proxy_for_torrent(mpv, source);
}

// Only once a film is open is it known whether it is made of other files, which may be private.
void note_indirect_film(const Mpv& mpv) {
    const auto text = [&](const char* property) { return mpv.text(property).value_or(""); };
    const std::string source = text("path");
    if (!media::is_indirect_source(source, text("current-demuxer"), text("file-format"))) return;
    media::note_indirect_source(source);
    home::hide_in_mpv_logs_if_private(source);
}

// The viewer may switch on another language, or the sound, when the whole link has come. Where mpv cannot go
// back for it, it waits for that track for ever, unless it reads on at the link's end. Not in a live stream,
// whose length is unknown before it plays: it would ask a server that has gone for more all the time.
void let_link_end(const Mpv& mpv) {
    // Where the server allows no seeking, mpv knows no more of an MPEG-TS film than its size.
    const bool has_size = mpv.text("file-format") == "mpegts" && mpv.number("file-size") > 0;
    if (!mpv.flag("demuxer-via-network") || (mpv.number("duration") <= 0 && !has_size)) return;
    const int code = mpv.set_property("file-local-options/demuxer-force-retry-on-eof", "yes");
    if (code < 0) platform::log_warn("mpv", "a link may not end: {}", mpv.lib().error_text(code));
}

// A link that is opened once more had a server just now, so FFmpeg is to ask for that again.
void ask_again(const CoreTask& task, const char* option, const char* value) {
    if (!task.kept_place.is_reopened()) return;
    if (task.mpv.text("stream-lavf-o").value_or("").contains(option)) return;  // the viewer's own
    const std::string choice = fmt::format("{}={}", option, value);
    const int code =
        task.mpv.command({"change-list", "file-local-options/stream-lavf-o", "append", choice.c_str()});
    if (code < 0) platform::log_warn("mpv", "no server is waited for: {}", task.mpv.lib().error_text(code));
}

void wait_for_network(const CoreTask& task) {
    ask_again(task, "reconnect_on_network_error", "1");
    ask_again(task, "reconnect_delay_max", "15");  // half a minute in all
}

// Only behind the links that yt-dlp finds after this: a web video's page may be refused to all but browsers.
void wait_for_server(const CoreTask& task) { ask_again(task, "reconnect_on_http_error", "5xx"); }

// A shorter film may have the name of the one whose place was kept. mpv is done with it as soon as it is
// open, and may have gone on to the next one before the interface could ask.
void tell_of_place_behind_end(const CoreTask& task) {
    const auto place = parse_decimal(task.mpv.text("start").value_or(""));
    const double duration = task.mpv.number("duration");
    if (place && duration > 0 && *place >= duration)
        tell_interface(task, {{"event", "place-behind-end"}, {"place", *place}});
}

// A live HLS event begins near its present end, and its clock with it. At a place that was kept, mpv would
// stand still until as much more has been sent as the viewer had watched. He may have it begin elsewhere.
void begin_live_event_now(const Mpv& mpv) {
    const bool begins_now = !mpv.text("demuxer-lavf-o").value_or("").contains("live_start_index");
    if (mpv.text("file-format") != "hls" || mpv.text("duration") || !begins_now) return;
    const int code = mpv.set_property("file-local-options/start", "none");
    if (code < 0) platform::log_warn("mpv", "a live event may stand still: {}", mpv.lib().error_text(code));
}

bool is_photo(const Mpv& mpv) {
    bool has_image = false;
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        const bool is_image = mpv.flag((track + "image").c_str());
        if (!is_image && mpv.text((track + "type").c_str()) != "sub") return false;
        has_image |= is_image;
    }
    return has_image;
}

// mpv begins a looping photo a hundred times a second while it deinterlaces it, and keys wait ever longer.
void leave_photo_progressive(const Mpv& mpv) {
    if (!is_photo(mpv)) return;
    int code = mpv.set_property("file-local-options/deinterlace", "no");
    // Whoever leaves here with Q would have the next film like this too.
    if (code >= 0)
        code =
            mpv.command({"change-list", "file-local-options/watch-later-options", "remove", "deinterlace"});
    if (code < 0) platform::log_warn("mpv", "a photo is deinterlaced: {}", mpv.lib().error_text(code));
}

// --- What is done in each hook, in this order -----------------------------------------------------

void before_start_file(const CoreTask& task) {
    leave_out_adverts(task.mpv, task.kept_place);
    task.kept_place.note_next_film();
    task.kept_tracks.end_film();
    prepare_link_search(task.mpv);
}

void on_load(const CoreTask& task) {
    task.kept_tracks.take_up_place();
    prepare_load(task.mpv);
    keep_from_servers(task.mpv);
    task.kept_place.restore();
    wait_for_free_thread(task);
    wait_for_network(task);
}

void on_preloaded(const CoreTask& task) {
    note_indirect_film(task.mpv);
    task.kept_place.judge_open_film();
    task.kept_place.keep_edition();
    task.kept_place.follow_time();
    tell_of_place_behind_end(task);
    begin_live_event_now(task.mpv);
    let_viewer_add_links(task.mpv);
    task.kept_force_window.begin_film();
    let_link_end(task.mpv);
    leave_photo_progressive(task.mpv);
    add_tagged_subtitles(task.mpv);
    task.kept_tracks.begin_film();
}

void after_end_file(const CoreTask& task) {
    task.kept_place.end_film();
    task.kept_force_window.end_film();
}

struct LoadHook {
    const char* name;
    void (*work)(const CoreTask&);
};
constexpr std::array load_hooks{
    LoadHook{"on_before_start_file", before_start_file}, LoadHook{"on_load", on_load},
    LoadHook{"on_load_fail", wait_for_server},           LoadHook{"on_preloaded", on_preloaded},
    LoadHook{"on_after_end_file", after_end_file},
};

}  // namespace

void add_load_hooks(const Mpv& mpv) {
    for (std::size_t i = 0; i < load_hooks.size(); ++i) {
        const char* name = load_hooks[i].name;
        const int code = mpv.lib().mpv_hook_add(mpv.handle(), i, name, 0);
        if (code < 0) platform::log_warn("mpv", "no hook {}: {}", name, mpv.lib().error_text(code));
    }
}

void run_load_hook(const CoreTask& task, const mpv_event& event) {
    load_hooks[event.reply_userdata].work(task);
    task.mpv.lib().mpv_hook_continue(task.mpv.handle(), static_cast<mpv_event_hook*>(event.data)->id);
}

}  // namespace qv::windows
