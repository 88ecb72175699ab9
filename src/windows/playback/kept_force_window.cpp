#include "src/windows/playback/kept_force_window.h"

#include <string_view>

#include "src/windows/playback/own_observers.h"

namespace qv::windows {

namespace {

constexpr const char* stand_in = "immediate";

}  // namespace

void KeptForceWindow::begin_film() {
    film_is_open_ = true;
    if (mpv_.text(option) != "no") return;
    no_waits_ = true;
    mpv_.set_property(option, stand_in);
}

void KeptForceWindow::end_film() {
    film_is_open_ = false;
    if (!no_waits_.exchange(false)) return;
    // In one step, since the interface may choose another one at the film's end.
    mpv_.command({"expand-properties", "set", option,
                  "${?force-window==immediate:no}${!force-window==immediate:${force-window}}"});
}

void KeptForceWindow::observe() const {
    mpv_.lib().mpv_observe_property(mpv_.handle(), force_window_observer, option, MPV_FORMAT_STRING);
}

void KeptForceWindow::note(const mpv_event_property& choice) {
    if (choice.format != MPV_FORMAT_STRING) return;
    const std::string_view value = *static_cast<char**>(choice.data);
    value_.set(std::string(value));
    if (value != "no" || !film_is_open_) return;
    no_waits_ = true;
    mpv_.command_later({"set", option, stand_in});
}

int KeptForceWindow::choose(const std::string& choice, BoundedCalls& calls) {
    const bool waits = choice == "no" && film_is_open_;
    if (waits || choice == stand_in) no_waits_ = waits;
    const int code = calls.set(option, waits ? stand_in : choice);
    // The film may have ended meanwhile.
    return waits && !film_is_open_ ? calls.set(option, choice) : code;
}

bool KeptForceWindow::stands_for_no(const std::string& value) const {
    return film_is_open_ && no_waits_ && value == stand_in;
}

void KeptForceWindow::correct(JsonObject& event) const {
    const Json* name = event.find("name");
    if (!name || *name != Json(option) || !film_is_open_ || !no_waits_) return;
    const Json* data = event.find("data");
    if (data && data->is_null()) event.set("data", false);  // observed as a flag
    if (data && *data == Json(stand_in)) event.set("data", "no");
}

}  // namespace qv::windows
