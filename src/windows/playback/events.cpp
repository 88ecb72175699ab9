#include "src/windows/playback/events.h"

#include <fmt/core.h>

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "base/text.h"
#include "host/event_sink.h"
#include "host/module.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "platform/word_wait.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/media/indirect_sources.h"
#include "src/media/private_media.h"
#include "src/windows/mpv/mpv_values.h"
#include "src/windows/mpv/software_filters.h"
#include "src/windows/mpv/video_crop.h"
#include "src/windows/playback/adverts.h"
#include "src/windows/playback/environment_proxy.h"
#include "src/windows/playback/kept_force_window.h"
#include "src/windows/playback/kept_place.h"
#include "src/windows/playback/kept_tracks.h"
#include "src/windows/playback/link_search.h"
#include "src/windows/playback/neighbour_files.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/playback/playlist_copy.h"
#include "src/windows/playback/tagged_subtitles.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

const char* event_name(mpv_event_id id) {
    switch (id) {
        case MPV_EVENT_SHUTDOWN: return "shutdown";
        case MPV_EVENT_GET_PROPERTY_REPLY: return "get-property-reply";
        case MPV_EVENT_SET_PROPERTY_REPLY: return "set-property-reply";
        case MPV_EVENT_COMMAND_REPLY: return "command-reply";
        case MPV_EVENT_START_FILE: return "start-file";
        case MPV_EVENT_END_FILE: return "end-file";
        case MPV_EVENT_FILE_LOADED: return "file-loaded";
        case MPV_EVENT_IDLE: return "idle";
        case MPV_EVENT_TICK: return "tick";
        case MPV_EVENT_CLIENT_MESSAGE: return "client-message";
        case MPV_EVENT_VIDEO_RECONFIG: return "video-reconfig";
        case MPV_EVENT_AUDIO_RECONFIG: return "audio-reconfig";
        case MPV_EVENT_SEEK: return "seek";
        case MPV_EVENT_PLAYBACK_RESTART: return "playback-restart";
        case MPV_EVENT_PROPERTY_CHANGE: return "property-change";
        case MPV_EVENT_QUEUE_OVERFLOW: return "queue-overflow";
        case MPV_EVENT_HOOK: return "hook";
        default: return nullptr;
    }
}

const char* end_reason(int reason) {
    switch (reason) {
        case MPV_END_FILE_REASON_EOF: return "eof";
        case MPV_END_FILE_REASON_STOP: return "stop";
        case MPV_END_FILE_REASON_QUIT: return "quit";
        case MPV_END_FILE_REASON_ERROR: return "error";
        case MPV_END_FILE_REASON_REDIRECT: return "redirect";
        default: return "unknown";
    }
}

void add(JsonObject& payload, const mpv_event_start_file& start) {
    payload.append("playlist_entry_id", start.playlist_entry_id);
}

void add(JsonObject& payload, const mpv_event_end_file& end) {
    payload.append("reason", end_reason(end.reason));
    payload.append("error", end.error);
    payload.append("playlist_entry_id", end.playlist_entry_id);
    payload.append("playlist_insert_id", end.playlist_insert_id);
    payload.append("playlist_insert_num_entries", end.playlist_insert_num_entries);
}

void add(JsonObject& payload, const mpv_event_client_message& message) {
    JsonArray words;
    for (int i = 0; i < message.num_args; ++i) words.emplace_back(lossy_utf8(message.args[i]));
    payload.append("args", std::move(words));
}

void add(JsonObject& payload, const mpv_event_property& property, std::uint64_t id) {
    Json data = mpv_value_to_json(property.format, property.data);
    if (id > crop_observer) {
        payload.append("name", video_crop_option);
        payload.append("data", data.is_text() ? crop_in_filters(data.text()) : "");
        payload.append("id", id - crop_observer);
        return;
    }
    payload.append("name", lossy_utf8(property.name));
    payload.append("data", without_software_filters(property.name, std::move(data)));
    payload.append("id", id);
}

void mark_start(mpv_event_id id) {
    switch (id) {
        case MPV_EVENT_START_FILE:
        case MPV_EVENT_FILE_LOADED:
        case MPV_EVENT_VIDEO_RECONFIG:
        case MPV_EVENT_AUDIO_RECONFIG:
        case MPV_EVENT_PLAYBACK_RESTART: return home::log_start_mark(fmt::format("mpv {}", event_name(id)));
        default: return;
    }
}

void tell_of_delay(const CoreTask& task, Json reason) {
    if (const auto held = task.lease.hold())
        host::emit_module_event("mpv", "event",
                                JsonObject{{"event", "load-delayed"}, {"error", std::move(reason)}});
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

// What is done while mpv waits in a hook. Elsewhere a question to mpv would keep the events from the
// interface for as long as mpv hangs. A hook's `reply_userdata` is its place here.
struct LoadHook {
    const char* name;
    void (*work)(const CoreTask&);
};
template <void (*work)(const Mpv&)>
void with_mpv(const CoreTask& task) {
    work(task.mpv);
}
template <auto work>
void with_place(const CoreTask& task) {
    (task.kept_place.*work)();
}
template <auto work>
void with_force_window(const CoreTask& task) {
    (task.kept_force_window.*work)();
}
constexpr std::array<LoadHook, 23> load_hooks{
    {{"on_before_start_file", [](const CoreTask& task) { leave_out_adverts(task.mpv, task.kept_place); }},
     {"on_before_start_file", with_place<&KeptPlace::note_next_film>},
     {"on_before_start_file", [](const CoreTask& task) { task.kept_tracks.end_film(); }},
     {"on_before_start_file", with_mpv<prepare_link_search>},
     {"on_load", [](const CoreTask& task) { task.kept_tracks.take_up_place(); }},
     {"on_load", with_mpv<prepare_load>},
     {"on_load", with_mpv<keep_from_servers>},
     {"on_load", with_place<&KeptPlace::restore>},
     {"on_load", wait_for_free_thread},
     {"on_load", wait_for_network},
     {"on_load_fail", wait_for_server},
     {"on_preloaded", with_mpv<note_indirect_film>},
     {"on_preloaded", with_place<&KeptPlace::judge_open_film>},
     {"on_preloaded", with_place<&KeptPlace::keep_edition>},
     {"on_preloaded", with_place<&KeptPlace::follow_time>},
     {"on_preloaded", with_mpv<let_viewer_add_links>},
     {"on_preloaded", with_force_window<&KeptForceWindow::begin_film>},
     {"on_preloaded", with_mpv<let_link_end>},
     {"on_preloaded", with_mpv<leave_photo_progressive>},
     {"on_preloaded", with_mpv<add_tagged_subtitles>},
     {"on_preloaded", [](const CoreTask& task) { task.kept_tracks.begin_film(); }},
     {"on_after_end_file", with_place<&KeptPlace::end_film>},
     {"on_after_end_file", with_force_window<&KeptForceWindow::end_film>}}};

void hand_on(const CoreTask& task, const mpv_event& event, OpeningFailure failure) {
    PictureState& picture = task.player.picture;
    if (event.event_id == MPV_EVENT_START_FILE) {
        picture.presents_counting = false;
        picture.picture_present_count = 0;
    }
    if (event.event_id == MPV_EVENT_PLAYBACK_RESTART) picture.presents_counting = picture.restarted = true;
    mark_start(event.event_id);
    auto payload = event_payload(event);
    if (!payload) return;
    if (!failure.cause.empty()) payload->append("cause", std::move(failure.cause));
    if (!failure.segment.empty()) {
        payload->append("segment", std::move(failure.segment));
        // It has left the playlist, perhaps before the interface has heard that it began.
        payload->append("source", lossy_utf8(task.kept_place.film()));
    }
    task.kept_force_window.correct(*payload);
    host::emit_module_event("mpv", "event", *std::move(payload));
}

bool is_redirect(const mpv_event& event) {
    return event.event_id == MPV_EVENT_END_FILE &&
           static_cast<const mpv_event_end_file*>(event.data)->reason == MPV_END_FILE_REASON_REDIRECT;
}

// The interface may leave out what came of a folder or a list, before mpv opens the first of it: a downloaded
// folder can begin with a link to an advert. mpv waits in a hook until this is done.
void let_interface_choose(const CoreTask& task) {
    const auto is_over = std::make_shared<std::atomic<std::uint32_t>>(0);
    const auto end = [is_over] {
        *is_over = 1;
        platform::wake_one(*is_over);
    };
    const std::stop_callback on_stop(task.stop, end);
    // Also when the interface ends without having heard it.
    std::shared_ptr<void> turn(nullptr, [end](void*) { end(); });
    host::when_events_are_heard([turn = std::move(turn)]() mutable { turn.reset(); });
    const platform::Deadline timeout = 2s;
    for (bool in_time = true; in_time && *is_over == 0;)
        in_time = platform::wait_while_equal(*is_over, 0, timeout);
}

}  // namespace

std::optional<JsonObject> event_payload(const mpv_event& event) {
    const char* name = event_name(event.event_id);
    if (!name) return std::nullopt;
    JsonObject payload{{"event", name}};
    switch (event.event_id) {
        case MPV_EVENT_GET_PROPERTY_REPLY:
        case MPV_EVENT_SET_PROPERTY_REPLY:
        case MPV_EVENT_COMMAND_REPLY:
            payload.append("error", event.error);
            payload.append("id", event.reply_userdata);
            return payload;
        default: break;
    }
    if (!event.data) return payload;
    switch (event.event_id) {
        case MPV_EVENT_START_FILE: add(payload, *static_cast<mpv_event_start_file*>(event.data)); break;
        case MPV_EVENT_END_FILE: add(payload, *static_cast<mpv_event_end_file*>(event.data)); break;
        case MPV_EVENT_CLIENT_MESSAGE:
            add(payload, *static_cast<mpv_event_client_message*>(event.data));
            break;
        case MPV_EVENT_PROPERTY_CHANGE:
            add(payload, *static_cast<mpv_event_property*>(event.data), event.reply_userdata);
            break;
        case MPV_EVENT_HOOK: payload.append("hook_id", static_cast<mpv_event_hook*>(event.data)->id); break;
        default: break;
    }
    return payload;
}

void add_load_hooks(const Mpv& mpv) {
    for (std::size_t i = 0; i < load_hooks.size(); ++i) {
        const char* name = load_hooks[i].name;
        const int code = mpv.lib().mpv_hook_add(mpv.handle(), i, name, 0);
        if (code < 0) platform::log_warn("mpv", "no hook {}: {}", name, mpv.lib().error_text(code));
    }
}

void run_mpv_event_loop(const CoreTask& task) {
    PlaylistFollower playlist(task);
    std::unique_ptr<Mpv> link_log;  // while one is open
    for (;;) {
        // An event that arrives together with mpv_wakeup swallows it, so the flag is asked each time.
        const double wait = task.stop.stop_requested() ? 0 : playlist.follow();
        const mpv_event& event = *task.mpv.lib().mpv_wait_event(task.mpv.handle(), wait);
        if (event.event_id == MPV_EVENT_NONE) {
            if (task.stop.stop_requested()) return task.kept_place.leave_last_film();
            continue;
        }
        if (playlist.take(event)) continue;
        if (event.reply_userdata == picture_control_observer) {
            task.player.control_signal.notify();
            continue;
        }
        if (event.reply_userdata == Mpv::ignored_answer) {
            if (event.error < 0)
                platform::log_warn("mpv", "a command failed that nobody waits for: {}",
                                   task.mpv.lib().error_text(event.error));
            continue;
        }
        if (event.reply_userdata == place_name_observer) {
            task.kept_place.note_names(*static_cast<mpv_event_property*>(event.data));
            continue;
        }
        if (event.reply_userdata == place_time_observer) {
            task.kept_place.note_time(*static_cast<mpv_event_property*>(event.data));
            continue;
        }
        if (event.reply_userdata == force_window_observer) {
            task.kept_force_window.note(*static_cast<mpv_event_property*>(event.data));
            continue;
        }
        if (event.reply_userdata == track_list_observer) {
            task.kept_tracks.note_tracks(*static_cast<mpv_event_property*>(event.data));
            continue;
        }
        if (event.event_id == MPV_EVENT_HOOK) {
            load_hooks[event.reply_userdata].work(task);
            task.mpv.lib().mpv_hook_continue(task.mpv.handle(), static_cast<mpv_event_hook*>(event.data)->id);
            continue;
        }
        // mpv waits in a hook until this is done.
        if (event.event_id == MPV_EVENT_START_FILE && task.kept_place.film().contains("://"))
            link_log = listen_to_errors(task.mpv);
        if (event.event_id == MPV_EVENT_FILE_LOADED) task.kept_place.release();
        OpeningFailure failure;
        if (event.event_id == MPV_EVENT_END_FILE) {
            const auto& end = *static_cast<mpv_event_end_file*>(event.data);
            if (const auto log = std::move(link_log)) failure = failure_of(*log, end);
            task.kept_place.note_end(end, !failure.segment.empty());
            platform::release_free_memory_soon();
        }
        if (!failure.cause.empty() && media::is_private_media(task.kept_place.film())) failure.hide_words();
        if (is_redirect(event)) playlist.pause();
        if (const auto held = task.lease.hold()) hand_on(task, event, std::move(failure));
        if (is_redirect(event)) let_interface_choose(task);
        // mpv drops the hook at a film's end when a script has filled this queue by then.
        if (event.event_id == MPV_EVENT_SHUTDOWN) return task.kept_place.leave_last_film();
    }
}

}  // namespace qv::windows
