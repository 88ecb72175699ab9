// Keeps mpv's output while a film is open, whatever its option "force-window" is set to.
//
// While the picture is switched off, mpv 0.35 crashes when the speed or the sound's track changes, unless it
// keeps its output. In the player's window nobody sees the difference. So "no" waits until the film has
// ended, and mpv has "immediate" meanwhile, which is like "yes" then, and tells whether somebody has set
// another value since.
#pragma once

#include <atomic>
#include <string>

#include "base/json.h"
#include "platform/locked.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/bounded_calls.h"

namespace qv::windows {

class KeptForceWindow {
public:
    static constexpr const char* option = "force-window";

    explicit KeptForceWindow(const Mpv& mpv) : mpv_(mpv) {}

    // For mpv's hooks "on_preloaded" and "on_after_end_file". Both ask mpv.
    void begin_film();
    void end_film();

    // A key or a script may say "no", too. mpv tells of the option under `force_window_observer`, which is
    // too late if they switch off the picture and change the speed in the same moment.
    void observe() const;
    void note(const mpv_event_property& choice);
    // What mpv has told last, for whoever must not ask.
    std::string value() const { return value_.get(); }

    // Sets the option for the interface, from any thread. Returns mpv's answer.
    int choose(const std::string& choice, BoundedCalls& calls);
    // Whether `value`, which mpv has, stands for a "no" that waits.
    bool stands_for_no(const std::string& value) const;
    // Puts the interface's choice into an event that tells of the option.
    void correct(JsonObject& event) const;

private:
    const Mpv& mpv_;
    std::atomic<bool> film_is_open_ = false;
    std::atomic<bool> no_waits_ = false;
    platform::Locked<std::string> value_{"no"};
};

// That of the running core, to be let go soon. Fails like lock_mpv_core.
Result<std::shared_ptr<KeptForceWindow>> lock_kept_force_window(PlayerState& player);

}  // namespace qv::windows
