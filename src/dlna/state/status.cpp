#include "src/dlna/state/status.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"

namespace qv::dlna {

namespace {

constexpr std::chrono::seconds max_unanswered_time{10};
// About a minute: a television may have to wake up. Then the film has failed, or was over between two polls.
constexpr unsigned max_idle_polls = 70;
// About five seconds once it has begun to open the film: its own remote control may have stopped it.
constexpr unsigned max_idle_polls_when_awake = 5;
// The last poll before the end may be a second old, and tells whole seconds.
constexpr double min_end_margin_seconds = 2.5;
constexpr double max_end_margin_seconds = 8;
constexpr double max_seek_error_seconds = 1;
// A paused film may not tell that it is open, nor may one without times …
constexpr std::chrono::seconds max_untold_opening{1};
// … or that stands at 0:00:00. But some say so while they open it.
constexpr std::chrono::seconds max_opening_at_zero{3};
constexpr unsigned max_replays = 2;

bool is_near_end(double position, double duration) {
    return duration > 0 &&
           position >= duration - std::clamp(duration / 4, min_end_margin_seconds, max_end_margin_seconds);
}

// Whether a poll tells of the film that the renderer was to open. What it told before stands still.
bool tells_anew(const Poll& poll, const PositionInfo& before) {
    const PositionInfo& told = poll.position;
    if (!poll.transport.is_open()) return false;
    if (told.duration > 0 && told.duration != before.duration) return true;
    return told.position > 0.0 && told.position != before.position;
}

}  // namespace

Turn Film::take_turn() {
    auto turn = std::make_shared<net::Mutex>();
    auto own = turn->try_lock().value();
    return {std::exchange(last_turn, turn), std::move(own), turn};
}

double valid_position(double seconds) { return std::isfinite(seconds) && seconds > 0 ? seconds : 0; }

void DlnaStatus::set_state(std::string next) {
    state = std::move(next);
    error.reset();
    if (state == "error") error = "load_failed";
}

std::shared_ptr<const FilmLoad> DlnaStatus::expect_film(std::uint64_t number, double start) {
    auto expected = std::make_shared<Film>(Film{.number = number, .start = valid_position(start)});
    Turn turn = expected->take_turn();
    auto load = std::make_shared<const FilmLoad>(FilmLoad{std::move(expected), std::move(turn)});
    std::erase_if(loads, [](const auto& other) { return other.expired(); });
    loads.push_back(load);
    return load;
}

SharedFilm DlnaStatus::newest_film() const {
    SharedFilm newest = film;
    for (const auto& other : loads) {
        if (const auto load = other.lock(); load && load->film->number > newest->number) newest = load->film;
    }
    return newest;
}

void DlnaStatus::begin_load(SharedFilm loaded, MediaResource of_film) {
    set_state("loading");
    film = std::move(loaded);
    told_before_opening.reset();
    media = std::move(of_film);
    names_loaded_url = is_taken_over = false;
    duration = media.duration;
    note_seek(film->start);
    last_told = {};
    has_sought = false;
    awaits_play = true;
    idle_polls_left = max_idle_polls;
    unanswered_time = {};
}

void DlnaStatus::accept_load() {
    ++revision;
    set_state("buffering");
    awaits_play = awaits_play && (told_before_opening || has_sought);
}

void DlnaStatus::fail_load() {
    ++revision;
    set_state("error");
}

bool DlnaStatus::is_over() const { return is_one_of(state, "stopped", "ended", "error"); }

bool DlnaStatus::is_known_to_be_over() const {
    return is_over() && !is_taken_over && !media.url.empty() && newest_film() == film;
}

bool DlnaStatus::has_lost_film(const Poll& poll) const {
    if (media.url.empty() || poll.transport.is_open() || poll.transport.state == "TRANSITIONING")
        return false;
    if (is_taken_over) return poll.position.url.empty();  // the other film is gone as well
    return is_over() || (poll.transport.is_idle() && (!awaits_play || has_sought));
}

std::shared_ptr<const FilmLoad> DlnaStatus::expect_film_again(std::uint64_t number) {
    const bool is_at_start = std::abs(position - film->start) < min_end_margin_seconds;
    const unsigned replays = is_at_start && (!awaits_play || has_sought) ? film->replays : 0;
    // Without a length and a size it may be live.
    const bool is_stream = duration == 0 && media.size == 0;
    const bool may_have_ended_there = duration == 0 && measured_at;
    const unsigned max_replays_there = may_have_ended_there ? 1 : max_replays;
    // Where it has played, it may have ended since the last poll.
    const bool has_ended = state == "ended" || (measured_at && is_stream) || replays == max_replays_there ||
                           ((measured_at || has_sought) && is_near_end(position, duration));
    const auto seek = last_seek.lock();
    const bool is_sought = seek && seek->film == film;
    auto load = expect_film(number, is_sought ? seek->position : has_ended ? 0 : position);
    load->film->duration = duration;
    load->film->replays = is_sought || has_ended ? 0 : replays + 1;
    last_seek.reset();
    last_play_or_pause.reset();
    return load;
}

void DlnaStatus::note_state(std::string requested, net::Clock::time_point now) {
    if (state == "loading") return;
    note_seek(position_now(now));
    set_state(std::move(requested));
}

void DlnaStatus::note_seek(double target) {
    ++revision;
    position = within_film(target);
    measured_at.reset();
    if (state == "ended") set_state("stopped");
}

void DlnaStatus::note_accepted_seek(double target) {
    note_seek(target);
    if (awaits_play && !has_sought) return;  // it has not opened the film yet
    awaits_play = has_sought = true;
    idle_polls_left = max_idle_polls_when_awake;
}

double DlnaStatus::within_film(double seconds) const {
    return duration > 0 ? std::min(seconds, duration) : seconds;
}

bool DlnaStatus::apply(const Poll& poll) {
    unanswered_time = {};
    if (poll.volume && poll.volume_revision == volume_revision) {
        volume = *poll.volume;
        volume_known = true;
    }
    if (poll.revision != revision) return false;
    if (state == "loading") {
        if (told_before_opening && has_stopped(poll)) opening_deadline = poll.measured_at;
        return false;
    }
    const bool was_opening = told_before_opening.has_value();
    const double wanted = position;
    apply_transport(poll);
    const bool has_opened = was_opening && !told_before_opening;
    const double reached = poll.position.position.value_or(0) + max_seek_error_seconds;
    if (!has_opened || last_seek.lock() || reached >= wanted) return false;
    note_seek(wanted);
    return true;
}

bool DlnaStatus::follow_film(const Poll& poll) {
    if (poll.transport.is_open()) awaits_play = has_sought = false;
    if (poll.transport.state == "TRANSITIONING") idle_polls_left = max_idle_polls_when_awake;
    const std::string& url = poll.position.url;
    names_loaded_url = names_loaded_url || (!url.empty() && url == media.url);
    if (!url.empty()) is_taken_over = names_loaded_url && url != media.url;
    return is_taken_over;
}

bool DlnaStatus::has_stopped(const Poll& poll) {
    if (!poll.transport.is_idle()) return false;
    if (idle_polls_left > 0) --idle_polls_left;
    return !awaits_play || idle_polls_left == 0;
}

void DlnaStatus::apply_transport(const Poll& poll) {
    const std::string& reported = poll.transport.state;
    if (follow_film(poll)) return set_state("stopped");
    if (poll.transport.failed) return set_state("error");
    const bool is_idle_for_good = has_stopped(poll);
    if (poll.transport.is_open()) {
        set_state(reported == "PLAYING" ? "playing" : "paused");
        if (shows_loaded_film(poll)) apply_position(poll);
    } else if (reported == "TRANSITIONING" && !(awaits_play && is_over())) {
        set_state("buffering");
    } else if (is_idle_for_good && (!awaits_play || state != "error")) {
        set_state(is_near_end(position, duration) ? "ended" : "stopped");
    }
}

void DlnaStatus::apply_position(const Poll& poll) {
    const PositionInfo& told = poll.position;
    const PositionInfo last = std::exchange(last_told, told);
    // The first length may still be that of the film before.
    if (told.duration > 0 && (duration == 0 || last.duration == told.duration)) duration = told.duration;
    // Some tell 0 until a jump is done, or once more as the film ends. One that begins anew soon tells more.
    if (told.position && (told.position > 0.0 || position == 0)) {
        position = *told.position;
        measured_at = poll.measured_at;
    }
    if (position > film->start + min_end_margin_seconds) film->replays = 0;
}

void DlnaStatus::follow_opening(const Poll& poll) {
    follow_film(poll);
    // Otherwise apply() is to see it open, and to have it sent to its place.
    if (state == "loading" || last_seek.lock()) shows_loaded_film(poll);
    const bool is_stopped = poll.transport.is_idle() && !awaits_play;
    if (poll.transport.failed || is_stopped) opening_deadline = poll.measured_at;
}

bool DlnaStatus::shows_loaded_film(const Poll& poll) {
    const bool is_playing = poll.transport.state == "PLAYING";
    if (poll.transport.state == "PAUSED_PLAYBACK" || (is_playing && !poll.position.position)) {
        opening_deadline = std::min(opening_deadline, poll.measured_at + max_untold_opening);
    } else if (is_playing && poll.position.position == 0.0) {
        opening_deadline = std::min(opening_deadline, poll.measured_at + max_opening_at_zero);
    }
    // It had this film before, so what it tells once it has begun to open it is not of another one.
    if (poll.transport.state == "TRANSITIONING" && told_before_opening &&
        told_before_opening->url == media.url) {
        told_before_opening.emplace();
    }
    if (told_before_opening && tells_anew(poll, *told_before_opening)) told_before_opening.reset();
    return !told_before_opening;
}

bool DlnaStatus::is_unreachable() const {
    return state != "loading" && unanswered_time >= max_unanswered_time;
}

double DlnaStatus::position_now(net::Clock::time_point now) const {
    if (state != "playing" || !measured_at || is_unreachable()) return position;
    return position + std::chrono::duration<double>(now - *measured_at).count();
}

std::optional<double> DlnaStatus::asked_position() const {
    const SharedFilm newest = newest_film();
    const auto seek = last_seek.lock();
    if (seek && seek->film == newest) return newest == film ? within_film(seek->position) : seek->position;
    if (newest != film) return newest->start;
    if (state == "loading") return position;
    return std::nullopt;
}

bool DlnaStatus::has_film() const {
    return asked_position() || (is_one_of(state, "buffering", "playing", "paused") && !is_unreachable());
}

bool DlnaStatus::is_opening(net::Clock::time_point now) const {
    return told_before_opening && !is_taken_over && now < opening_deadline && !is_over();
}

}  // namespace qv::dlna
