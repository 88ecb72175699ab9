// All that a session knows of playback on its receiver.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "net/timer.h"

namespace qv::cast {

struct CastStatus {
    // "connecting", "connected", "loading", "buffering", "playing", "paused", "ended", "stopped" or "error"
    std::string state = "connecting";
    // "unreachable", "closed", "launch_failed", "load_failed", "load_timeout" or "app_gone". It stays until
    // the next LOAD, whatever becomes of the state.
    std::optional<std::string> error;
    std::optional<std::string> control_type;  // "fixed" when the volume cannot be changed
    std::optional<net::Clock::time_point> position_at;
    double position = 0;
    double rate = 1;
    double duration = 0;
    double volume = 1;
    bool muted = false;
    unsigned queued_loads = 0;  // not yet sent; until then the receiver speaks of the film before

    // While playing, the position goes on from its last report.
    double position_now(net::Clock::time_point now) const;

    // Forgets the film before: an interface may store the position under the new one.
    void expect_film(double start);
    void begin_load(double start);
    void set_position(double seconds, net::Clock::time_point now);
    void set_error(std::string_view code);
    // `entry` is the first of a MEDIA_STATUS.
    void apply_media_status(const Json& entry, net::Clock::time_point now);
    void apply_receiver_volume(const Json& reported);
};

}  // namespace qv::cast
