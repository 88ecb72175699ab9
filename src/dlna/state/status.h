// What is known of playback on a renderer. Renderers are polled, so an answer may be older than the player's
// own last request: each request raises `revision`, and a poll that began before it is dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/sync.h"
#include "net/timer.h"
#include "src/dlna/renderer/renderer.h"

namespace qv::dlna {

struct Poll {
    std::uint64_t revision = 0;  // of the status when it began
    TransportInfo transport;
    PositionInfo position;
    net::Clock::time_point measured_at;
    std::uint64_t volume_revision = 0;
    std::optional<double> volume;
};

// 0 for what is none.
double valid_position(double seconds);

// A place in the queue of those who want something of a film, taken in their call. It ends with the object.
struct Turn {
    std::shared_ptr<net::Mutex> before;  // free when all have had their turn who came before
    net::Mutex::Guard own;
    std::shared_ptr<net::Mutex> own_place = nullptr;  // the film's last_turn while nobody waits behind it
};

// A film from the call that loads it on. The status guards it.
struct Film {
    std::uint64_t number = 0;  // they count up in the order of the calls
    double start = 0;
    double duration = 0;   // if it is known before the load has begun
    unsigned replays = 0;  // how often "play" has led to `start` in a row, and the film stopped there
    std::shared_ptr<net::Mutex> last_turn = std::make_shared<net::Mutex>();

    // The load has the first one, and the others go to the controls that are meant for the film.
    Turn take_turn();
};
using SharedFilm = std::shared_ptr<Film>;

// Only the load itself holds this, so it is gone when the load has ended, in whatever way.
struct FilmLoad {
    SharedFilm film;
    Turn turn;
};

// What a control is to do. Only that itself holds this.
struct Wish {
    SharedFilm film;
    double position = 0;  // of a seek
    bool plays = false;
};

struct DlnaStatus {
    // "connecting", "loading", "buffering", "playing", "paused", "stopped", "ended" or "error". Near its
    // known end a film has ended; elsewhere it was stopped, or somebody has loaded another.
    std::string state = "connecting";
    std::optional<std::string> error;  // "load_failed"
    double position = 0;               // the last one measured while it played: a stopped renderer reports 0
    std::optional<net::Clock::time_point> measured_at;  // none while the position is only asked for
    double duration = 0;
    PositionInfo last_told;  // of the film, by a poll: some details count only when two in a row tell them
    double volume = 1;
    bool volume_known = false;
    bool muted = false;

    std::uint64_t revision = 0;
    std::uint64_t volume_revision = 0;                 // of the volume alone
    SharedFilm film = std::make_shared<Film>();        // on the renderer
    std::vector<std::weak_ptr<const FilmLoad>> loads;  // those that have not begun yet are among them
    std::weak_ptr<const Wish> last_seek;
    std::weak_ptr<const Wish> last_play_or_pause;
    // What the renderer told last before it was to open the film: of another film, or of this one before it
    // was stopped. Set from the Play on, until it tells of the film anew.
    std::optional<PositionInfo> told_before_opening;
    net::Clock::time_point opening_deadline;  // then it may have opened the film, and just not tell
    bool awaits_play = false;                 // STOPPED is not yet the end …
    unsigned idle_polls_left = 0;             // … until so many more have said so
    bool has_sought = false;                  // since it was last seen open
    MediaResource media;                      // that was loaded
    bool names_loaded_url = false;            // only then does another address tell of another film
    bool is_taken_over = false;               // it has what somebody else has loaded: this film is gone
    net::Clock::duration unanswered_time{};   // that the last polls have taken, all without an answer

    std::shared_ptr<const FilmLoad> expect_film(std::uint64_t number, double start);
    // That of the last load called, unless this has failed before it began.
    SharedFilm newest_film() const;

    // While the state is "loading", polls tell nothing about playback: they may show the film before.
    void begin_load(SharedFilm loaded, MediaResource of_film);
    void accept_load();
    void fail_load();

    bool is_over() const;
    // Whether "play" is to load the film again: it is over, and the renderer may have forgotten it. The first
    // goes without a poll.
    bool is_known_to_be_over() const;
    bool has_lost_film(const Poll& poll) const;
    // For that load. The film goes on where it was stopped or has failed. Where that has only led to the next
    // stop twice in a row, as at the end of an incomplete copy, it begins anew: if its length is unknown,
    // after the first time, and at once if it may be live.
    std::shared_ptr<const FilmLoad> expect_film_again(std::uint64_t number);
    void note_state(std::string requested, net::Clock::time_point now);
    void note_seek(double target);
    void note_accepted_seek(double target);  // the renderer may call itself stopped while it buffers
    // Returns whether the renderer has opened the film only now, and swallowed the seek to `position`.
    bool apply(const Poll& poll);

    // Notes how far the renderer is with the film, and returns whether the film is gone.
    bool follow_film(const Poll& poll);
    // For a load or a seek that waits for the film: whether the renderer has opened it yet, or somebody has
    // loaded another or stopped it.
    void follow_opening(const Poll& poll);
    bool is_unreachable() const;
    double position_now(net::Clock::time_point now) const;
    // Where the viewer wants to be, while the renderer need not be there yet: polls know nothing of it.
    std::optional<double> asked_position() const;
    // Whether the renderer plays something, or is to.
    bool has_film() const;
    // Whether it may still open the film, and would swallow a seek.
    bool is_opening(net::Clock::time_point now) const;

private:
    // Whether the renderer tells of the loaded film by now, in this poll or an earlier one.
    bool shows_loaded_film(const Poll& poll);
    // Whether a renderer that plays nothing is through with the film, and not still to begin it.
    bool has_stopped(const Poll& poll);
    void set_state(std::string next);
    double within_film(double seconds) const;
    void apply_transport(const Poll& poll);
    void apply_position(const Poll& poll);
};

}  // namespace qv::dlna
