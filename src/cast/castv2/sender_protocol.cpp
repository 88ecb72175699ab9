#include "src/cast/castv2/sender_protocol.h"

#include "base/json_members.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/log.h"

namespace qv::cast {

namespace {

constexpr std::chrono::seconds load_timeout{60};
constexpr std::chrono::seconds silence_limit{15};
constexpr std::chrono::seconds ping_interval{5};
constexpr std::chrono::seconds media_poll_interval{1};
// The log has no limit of its own, and a receiver could fill the disk through it.
constexpr unsigned max_logged_errors = 100;

}  // namespace

SenderProtocol::SenderProtocol(SharedStatus status, Time now)
    : status_(std::move(status)), last_received_(now), last_ping_(now), last_media_poll_(now) {
    send(connection_namespace, platform_destination, plain_payload("CONNECT"));
    send_request(receiver_namespace, "LAUNCH", {{"appId", default_receiver_app}});
}

// --- Commands ---------------------------------------------------------------------------------------

void SenderProtocol::on_command(const CastCommand& command, Time now) {
    std::visit([&](const auto& which) { handle(which, now); }, command);
}

void SenderProtocol::handle(const Load& load, Time now) {
    status_->with([&](CastStatus& status) {
        status.begin_load(load.position);
        if (status.queued_loads > 0) --status.queued_loads;
    });
    if (app_) {
        send_load(load, now);
    } else {
        queued_load_ = load;
    }
}

void SenderProtocol::send_load(const Load& load, Time now) {
    pending_load_ = {.request_id = ++last_request_id_, .deadline = now + load_timeout};
    loaded_content_ = load.url;
    load_timed_out_ = false;
    send(media_namespace, app_->transport_id, build_load_request(load, last_request_id_, app_->session_id));
}

void SenderProtocol::handle(Seek seek, Time now) {
    status_->with([&](CastStatus& status) { status.set_position(seek.position, now); });
    if (queued_load_) {
        queued_load_->position = seek.position;
    } else if (pending_load_) {
        pending_load_->sought_position = seek.position;
    } else {
        send_media_command("SEEK", {{"currentTime", seek.position}});
    }
}

void SenderProtocol::set_playing(bool plays) {
    if (queued_load_) {
        queued_load_->autoplay = plays;
    } else if (pending_load_) {
        pending_load_->plays = plays;
    } else {
        send_media_command(plays ? "PLAY" : "PAUSE");
    }
}

void SenderProtocol::handle(SetVolume volume, Time) {
    send_request(receiver_namespace, "SET_VOLUME",
                 {{"volume", JsonObject{{"level", clamp_number(volume.level, 0, 1)}}}});
}

void SenderProtocol::handle(SetMuted mute, Time) {
    send_request(receiver_namespace, "SET_VOLUME", {{"volume", JsonObject{{"muted", mute.muted}}}});
}

void SenderProtocol::handle(Stop, Time) {
    send_media_command("STOP");
    if (app_) {
        send_request(receiver_namespace, "STOP", {{"sessionId", app_->session_id}});
        send(connection_namespace, app_->transport_id, plain_payload("CLOSE"));
    }
    send(connection_namespace, platform_destination, plain_payload("CLOSE"));
    ended_ = true;
}

// --- Messages ---------------------------------------------------------------------------------------

void SenderProtocol::on_message(const CastMessage& message, Time now) {
    last_received_ = now;
    if (platform::debug_log_enabled() && message.name_space != heartbeat_namespace) {
        platform::log_line("[cast] <- {} {}", message.name_space, mask_item_ids(message.payload_utf8));
    }
    const Json payload = parse_payload(message.payload_utf8);
    const std::string_view type = member_text(payload, "type");
    if (message.name_space == media_namespace) {
        on_media_message(type, payload, now);
    } else if (message.name_space == receiver_namespace && type == "RECEIVER_STATUS") {
        on_receiver_status(payload, now);
    } else if (message.name_space == receiver_namespace && type == "LAUNCH_ERROR") {
        set_error("launch_failed");
        ended_ = true;
    } else if (message.name_space == heartbeat_namespace && type == "PING") {
        send(heartbeat_namespace, message.source_id, plain_payload("PONG"));
    } else if (message.name_space == connection_namespace && type == "CLOSE" && app_ &&
               message.source_id == app_->transport_id) {
        set_state("stopped");
        ended_ = true;
    }
}

void SenderProtocol::on_media_message(std::string_view type, const Json& payload, Time now) {
    if (type == "MEDIA_STATUS" && !load_timed_out_) on_media_status(payload, now);
    if (!is_one_of(type, "ERROR", "LOAD_FAILED", "LOAD_CANCELLED", "INVALID_REQUEST")) return;
    log_error(type, payload);
    if (pending_load_ && member(payload, "requestId").as_u64() == pending_load_->request_id)
        fail_load("load_failed");
}

void SenderProtocol::on_media_status(const Json& payload, Time now) {
    const Json& entries = member(payload, "status");
    if (!entries.is_array() || entries.array().empty() || !entries.array().front().is_object()) return;
    const Json& entry = entries.array().front();
    const auto session_id = member(entry, "mediaSessionId").as_i64();
    const std::string_view content = member_text(member(entry, "media"), "contentId");
    const std::string_view idle_reason = member_text(entry, "idleReason");

    PendingLoad answered;
    if (pending_load_) {
        // What still speaks of the media before must not pass for the answer to the LOAD.
        const std::uint64_t request_id = member(payload, "requestId").as_u64().value_or(0);
        if (request_id != 0 && request_id < pending_load_->request_id) {
            if (session_id) media_session_id_ = session_id;
            return;
        }
        if (request_id == pending_load_->request_id) {
            pending_load_->media_session_id = session_id;
        } else if (!session_id || session_id != pending_load_->media_session_id) {
            const bool is_media_before = session_id && session_id == media_session_id_;
            // Only the answer itself may name the film in the receiver's own way.
            const bool is_of_another_sender = !content.empty() && content != loaded_content_;
            if (is_media_before || is_of_another_sender) return;
        }
        if (member_text(entry, "playerState") == "IDLE") {
            if (idle_reason != "ERROR") return;
            log_error("IDLE/ERROR", payload);
            fail_load("load_failed");
            return;
        }
        loaded_content_ = content;
        answered = *std::exchange(pending_load_, std::nullopt);
    } else if (session_id != media_session_id_) {
        // This film has given way to another one, which may be ours.
        if (session_id && idle_reason == "INTERRUPTED") return;
        // The news of a film may leave its name out, which would tell whose it is. The next poll brings it.
        if (session_id && idle_reason.empty() && content.empty() && !loaded_content_.empty()) return;
        if (!loaded_content_.empty() && !content.empty() && content != loaded_content_) {
            // One that is over is in nobody's way. It may be ours, and have failed before it got this name.
            if (!idle_reason.empty()) return;
            // Its position is no news of the viewer's film, and a STOP from here would end it.
            set_state("stopped");
            ended_ = true;
            return;
        }
    }
    if (session_id) media_session_id_ = session_id;
    status_->with([&](CastStatus& status) {
        if (status.queued_loads == 0) status.apply_media_status(entry, now);
    });
    if (answered.plays) set_playing(*answered.plays);
    if (answered.sought_position) handle(Seek{*answered.sought_position}, now);
}

void SenderProtocol::on_receiver_status(const Json& payload, Time now) {
    status_->with([&](CastStatus& status) {
        status.apply_receiver_volume(member(member(payload, "status"), "volume"));
    });
    const Json* application = find_default_receiver_app(payload);
    if (app_ && application == nullptr) {
        status_->with([](CastStatus& status) {
            status.state = "stopped";
            status.error = "app_gone";
        });
        ended_ = true;
    }
    if (app_ || application == nullptr) return;

    const Json& session_id = member(*application, "sessionId");
    const Json& transport_id = member(*application, "transportId");
    if (!session_id.is_text() || !transport_id.is_text()) return;
    app_ = {session_id.text(), transport_id.text()};
    send(connection_namespace, app_->transport_id, plain_payload("CONNECT"));
    if (status_->get().state == "connecting") set_state("connected");
    if (const auto load = std::exchange(queued_load_, std::nullopt)) send_load(*load, now);
}

void SenderProtocol::on_channel_end() {
    if (!is_one_of(status_->get().state, "error", "stopped")) set_error("closed");
    ended_ = true;
}

// --- Time -------------------------------------------------------------------------------------------

void SenderProtocol::on_tick(Time now) {
    if (pending_load_ && now >= pending_load_->deadline) {
        platform::log_line("[cast] LOAD unanswered for {} s", load_timeout.count());
        load_timed_out_ = true;
        fail_load("load_timeout");
    }
    if (now - last_received_ > silence_limit) {
        set_error("closed");
        ended_ = true;
        return;
    }
    if (now - last_ping_ >= ping_interval) {
        last_ping_ = now;
        send(heartbeat_namespace, platform_destination, plain_payload("PING"));
        send_request(receiver_namespace, "GET_STATUS");
    }
    if (now - last_media_poll_ >= media_poll_interval) {
        last_media_poll_ = now;
        if (app_) send_request(media_namespace, "GET_STATUS");
    }
}

// --- Sending and reporting --------------------------------------------------------------------------

void SenderProtocol::send(std::string_view name_space, std::string_view destination, JsonObject payload) {
    outgoing_.push_back({name_space, std::string(destination), std::move(payload)});
}

void SenderProtocol::send_request(std::string_view name_space, std::string_view type,
                                  const JsonObject& more) {
    JsonObject payload = request_payload(type, ++last_request_id_);
    for (const JsonMember& field : more) payload.append(field.key, field.value);
    const bool for_application = name_space == media_namespace && app_;
    send(name_space, for_application ? app_->transport_id : platform_destination, std::move(payload));
}

// Dropped while there is no media to command.
void SenderProtocol::send_media_command(std::string_view type, const JsonObject& more) {
    if (!app_ || !media_session_id_) return;
    JsonObject fields{{"mediaSessionId", *media_session_id_}};
    for (const JsonMember& field : more) fields.append(field.key, field.value);
    send_request(media_namespace, type, fields);
}

void SenderProtocol::set_state(std::string_view state) {
    status_->with([&](CastStatus& status) { status.state = state; });
}

void SenderProtocol::set_error(std::string_view code) {
    status_->with([&](CastStatus& status) { status.set_error(code); });
}

void SenderProtocol::log_error(std::string_view kind, const Json& payload) {
    if (logged_errors_ == max_logged_errors) return;
    ++logged_errors_;
    log_cast_error(kind, payload);
}

void SenderProtocol::fail_load(std::string_view code) {
    pending_load_.reset();
    set_error(code);
}

}  // namespace qv::cast
