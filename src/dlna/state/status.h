// What is known of playback on a renderer. Renderers are polled, so an answer may be older than the player's
// own last request: each request raises `revision`, and a poll that began before it is dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "net/timer.h"
#include "src/dlna/renderer/renderer.h"

namespace qv::dlna {

struct Poll {
    std::uint64_t revision = 0;  // of the status when it began
    TransportInfo transport;
    PositionInfo position;
    net::Clock::time_point measured_at;
    std::optional<double> volume;
};

// 0 for what is none.
double valid_position(double seconds);

struct DlnaStatus {
    // "connecting", "loading", "buffering", "playing", "paused", "stopped", "ended" or "error"
    std::string state = "connecting";
    std::optional<std::string> error;  // "load_failed"
    double position = 0;               // the last one measured while it played: a stopped renderer reports 0
    std::optional<net::Clock::time_point> measured_at;
    double duration = 0;
    PositionInfo last_told;  // by a poll: some details count only when two in a row tell them
    double volume = 1;
    bool volume_known = false;
    bool muted = false;

    std::uint64_t revision = 0;
    std::uint64_t loads = 0;     // begun so far: tells which film a control was meant for
    bool has_sent_play = false;  // the load; one before that would start the film before
    bool is_to_pause = false;    // the load, at its end: paused before, some forget the jump to its start
    // What the renderer told of the film before. Set from the load's Play on, until it tells of the loaded
    // one.
    std::optional<PositionInfo> former;
    bool awaits_first_play = false;  // STOPPED is not yet the end …
    unsigned idle_polls = 0;         // … until so many in a row have said so
    std::string loaded_url;
    bool names_loaded_url = false;           // only then does another address tell of another film
    bool is_taken_over = false;              // it plays what somebody else has loaded
    net::Clock::duration unanswered_time{};  // that the last polls have taken, all without an answer

    // Where the viewer wants to be, from his call on: the start of the load that has not begun yet, and the
    // target of the last seek. Only the load or the seek itself holds the number, so it is gone when that has
    // ended, in whatever way.
    std::weak_ptr<const double> next_start;
    std::weak_ptr<const double> sought;

    // While the state is "loading", polls tell nothing about playback: they may show the film before.
    void begin_load(std::string url, double start, double known_duration);
    void accept_load(bool has_played);
    void fail_load();

    void note_state(std::string requested, net::Clock::time_point now);
    void note_seek(double target);
    void apply(const Poll& poll);

    // Whether the renderer tells of the loaded film by now, in this poll or an earlier one.
    bool shows_loaded_film(const Poll& poll);
    bool is_unreachable() const;
    double position_now(net::Clock::time_point now) const;
    // Where the viewer wants to be, while the renderer need not be there yet: polls know nothing of it.
    std::optional<double> asked_position() const;

private:
    void set_state(std::string next);
    double within_film(double seconds) const;
    void apply_transport(const Poll& poll);
    void apply_position(const Poll& poll);
    bool shows_another_film(const std::string& url);
};

}  // namespace qv::dlna
