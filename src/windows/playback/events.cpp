#include "src/windows/playback/events.h"

#include <fmt/core.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <utility>

#include "base/text.h"
#include "host/event_sink.h"
#include "host/module.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/word_wait.h"
#include "src/home/switches.h"
#include "src/media/private_media.h"
#include "src/windows/mpv/mpv_values.h"
#include "src/windows/mpv/software_filters.h"
#include "src/windows/mpv/video_crop.h"
#include "src/windows/playback/kept_force_window.h"
#include "src/windows/playback/kept_place.h"
#include "src/windows/playback/kept_tracks.h"
#include "src/windows/playback/load_hooks.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/playback/playlist_copy.h"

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

// mpv tells it in its log alone: "http: HTTP error 403 Forbidden".
void tell_of_refusal(const CoreTask& task, const mpv_event_log_message& line) {
    const std::string_view text = trim(line.text);
    const std::size_t error = text.find("HTTP error ");
    if (error == text.npos) return;
    if (const auto held = task.lease.hold())
        host::emit_module_event(
            "mpv", "event",
            JsonObject{{"event", "server-refuses"}, {"error", lossy_utf8(text.substr(error))}});
}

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

// What mpv tells the player itself. False for what is the interface's.
bool take_own_event(const CoreTask& task, const mpv_event& event) {
    const auto property = [&]() -> auto& { return *static_cast<mpv_event_property*>(event.data); };
    switch (event.reply_userdata) {
        case picture_control_observer: task.player.control_signal.notify(); return true;
        case place_name_observer: task.kept_place.note_names(property()); return true;
        case place_time_observer: task.kept_place.note_time(property()); return true;
        case force_window_observer: task.kept_force_window.note(property()); return true;
        case track_list_observer: task.kept_tracks.note_tracks(property()); return true;
        case Mpv::ignored_answer:
            if (event.error < 0)
                platform::log_warn("mpv", "a command failed that nobody waits for: {}",
                                   task.mpv.lib().error_text(event.error));
            return true;
        default: return false;
    }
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
        if (playlist.take(event) || take_own_event(task, event)) continue;
        if (event.event_id == MPV_EVENT_LOG_MESSAGE) {
            tell_of_refusal(task, *static_cast<mpv_event_log_message*>(event.data));
            continue;
        }
        if (event.event_id == MPV_EVENT_HOOK) {
            run_load_hook(task, event);
            continue;
        }
        // mpv waits in a hook until this is done.
        if (event.event_id == MPV_EVENT_START_FILE) {
            const bool is_link = task.kept_place.film().contains("://");
            if (is_link) link_log = listen_to_errors(task.mpv);
            task.mpv.lib().mpv_request_log_messages(task.mpv.handle(), is_link ? "warn" : "no");
        }
        if (event.event_id == MPV_EVENT_FILE_LOADED) task.kept_place.release();
        OpeningFailure failure;
        if (event.event_id == MPV_EVENT_END_FILE) {
            const auto& end = *static_cast<mpv_event_end_file*>(event.data);
            if (const auto log = std::move(link_log)) failure = failure_of(*log, end);
            task.kept_place.note_end(end, failure);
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
