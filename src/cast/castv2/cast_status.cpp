#include "src/cast/castv2/cast_status.h"

#include <algorithm>

#include "base/json_members.h"
#include "base/text.h"

namespace qv::cast {

double CastStatus::position_now(net::Clock::time_point now) const {
    if (state != "playing" || !position_at) return position;
    return position + std::max(std::chrono::duration<double>(now - *position_at).count(), 0.0) * rate;
}

void CastStatus::expect_film(double start) {
    position = start;
    position_at.reset();
    duration = 0;
}

void CastStatus::begin_load(double start) {
    state = "loading";
    error.reset();
    expect_film(start);
}

void CastStatus::set_position(double seconds, net::Clock::time_point now) {
    position = seconds;
    position_at = now;
}

void CastStatus::set_error(std::string_view code) {
    state = "error";
    error = code;
}

void CastStatus::apply_media_status(const Json& entry, net::Clock::time_point now) {
    const std::string_view player_state = member_text(entry, "playerState");
    const auto time = member(entry, "currentTime").as_f64();
    // A film that is over may tell 0, and the window is to go on where it was.
    if (time && (player_state != "IDLE" || *time > 0)) set_position(*time, now);
    rate = member(entry, "playbackRate").as_f64().value_or(rate);
    duration = member(member(entry, "media"), "duration").as_f64().value_or(duration);

    if (is_one_of(player_state, "PLAYING", "PAUSED", "BUFFERING")) state = ascii_lower(player_state);
    if (player_state != "IDLE") return;
    const std::string_view reason = member_text(entry, "idleReason");
    if (reason == "FINISHED") state = "ended";
    if (is_one_of(reason, "CANCELLED", "INTERRUPTED")) state = "stopped";
    if (reason == "ERROR") set_error("load_failed");
}

void CastStatus::apply_receiver_volume(const Json& reported) {
    volume = member(reported, "level").as_f64().value_or(volume);
    if (const Json& mute = member(reported, "muted"); mute.is_bool()) muted = mute.boolean();
    if (const Json& type = member(reported, "controlType"); type.is_text()) control_type = type.text();
}

}  // namespace qv::cast
