// The sender's side of a CASTV2 session as a state machine, without socket or clock: commands, messages and
// ticks go in; messages to send and the status come out. It launches the default media receiver, joins it and
// drives its player. cast_session.h puts it on a channel.
//
//     SenderProtocol protocol(status, now);
//     protocol.on_message(message, now);
//     for (Outgoing& message : protocol.take_outgoing()) …
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "platform/locked.h"
#include "src/cast/castv2/cast_message.h"
#include "src/cast/castv2/cast_status.h"
#include "src/cast/castv2/payloads.h"

namespace qv::cast {

struct Play {};
struct Pause {};
struct Seek {
    double position = 0;
};
struct SetVolume {
    double level = 1;
};
struct SetMuted {
    bool muted = false;
};
struct Stop {};  // ends the media, the application and the session
using CastCommand = std::variant<Load, Play, Pause, Seek, SetVolume, SetMuted, Stop>;

using SharedStatus = std::shared_ptr<platform::Locked<CastStatus>>;

class SenderProtocol {
public:
    using Time = net::Clock::time_point;
    struct Outgoing {
        std::string_view name_space;
        std::string destination;
        JsonObject payload;
    };
    static constexpr std::chrono::milliseconds tick_period{500};

    // CONNECT and LAUNCH are outgoing at once.
    SenderProtocol(SharedStatus status, Time now);

    void on_command(const CastCommand& command, Time now);
    void on_message(const CastMessage& message, Time now);
    void on_tick(Time now);
    // The receiver has closed the channel, or has sent what cannot be read.
    void on_channel_end();

    std::vector<Outgoing> take_outgoing() { return std::exchange(outgoing_, {}); }
    // The channel is to be closed once the outgoing messages are sent.
    bool has_ended() const { return ended_; }

private:
    struct AppSession {
        std::string session_id;
        std::string transport_id;
    };
    struct PendingLoad {
        std::uint64_t request_id = 0;
        Time deadline;
        std::optional<std::int64_t> media_session_id;  // once answered, though the film may still be idle
        // What the viewer has asked for since. Sent at once, it would go to the film before.
        std::optional<double> sought_position;
        std::optional<bool> plays;
    };

    void handle(const Load& load, Time now);
    void handle(Play, Time) { set_playing(true); }
    void handle(Pause, Time) { set_playing(false); }
    void handle(Seek seek, Time now);
    void handle(SetVolume volume, Time);
    void handle(SetMuted mute, Time);
    void handle(Stop, Time);
    void send_load(const Load& load, Time now);
    void set_playing(bool plays);

    void on_media_message(std::string_view type, const Json& payload, Time now);
    void on_media_status(const Json& payload, Time now);
    void on_receiver_status(const Json& payload, Time now);

    void send(std::string_view name_space, std::string_view destination, JsonObject payload);
    void send_request(std::string_view name_space, std::string_view type, const JsonObject& more = {});
    void send_media_command(std::string_view type, const JsonObject& more = {});
    void set_state(std::string_view state);
    void set_error(std::string_view code);
    void log_error(std::string_view kind, const Json& payload);
    void fail_load(std::string_view code);

    SharedStatus status_;
    std::vector<Outgoing> outgoing_;
    unsigned logged_errors_ = 0;
    bool ended_ = false;
    std::uint64_t last_request_id_ = 0;
    std::optional<AppSession> app_;
    std::optional<std::int64_t> media_session_id_;
    std::optional<Load> queued_load_;  // until the application runs
    std::optional<PendingLoad> pending_load_;
    std::string loaded_content_;   // as the receiver names it once it answers; others are somebody else's
    bool load_timed_out_ = false;  // a late answer must not undo the error
    Time last_received_;
    Time last_ping_;
    Time last_media_poll_;
};

}  // namespace qv::cast
