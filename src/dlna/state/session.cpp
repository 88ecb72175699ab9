#include "src/dlna/state/session.h"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <utility>
#include <variant>

#include "base/numbers.h"
#include "base/text.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::dlna {

using cast::LoadTicket;
using net::Task;

namespace {

constexpr std::chrono::milliseconds poll_interval{900};
constexpr std::chrono::seconds play_timeout{12};
constexpr std::chrono::milliseconds play_retry_interval{1200};
constexpr std::chrono::seconds seekable_timeout{12};
constexpr std::chrono::milliseconds seekable_poll_interval{200};
constexpr std::chrono::seconds opening_timeout{2};
constexpr std::chrono::seconds stop_timeout{5};
constexpr std::chrono::seconds control_timeout{3};
constexpr std::chrono::milliseconds busy_poll_interval{100};
constexpr std::chrono::milliseconds refusal_interval{500};
constexpr std::chrono::seconds refusal_timeout{4};
constexpr double min_start_seconds = 1;
constexpr double full_volume = 100;

Task<Result<Poll>> poll_playback(Renderer renderer) {
    Poll poll;
    QV_CO_TRY(poll.transport, co_await renderer.transport_info());
    const auto position = co_await renderer.position_info();
    poll.position = position.value_or(PositionInfo());
    poll.measured_at = net::now();
    co_return poll;
}

Task<Result<>> control_sound(SharedSession session, std::string action, std::optional<double> value) {
    if (!session->renderer.rendering_url()) co_return fail("device has no volume control");
    const auto turn = co_await session->sound_turns.lock();
    if (session->has_ended) co_return fail("not connected");
    if (action == "mute") {
        const bool mute = value > 0.5;
        QV_CO_TRY(co_await session->renderer.set_mute(mute));
        session->status.with([&](DlnaStatus& status) { status.muted = mute; });
    } else {
        const auto volume = round_to_integer<unsigned>(clamp_number(value.value_or(1), 0, 1) * full_volume);
        QV_CO_TRY(co_await session->renderer.set_volume(volume));
        session->status.with([&](DlnaStatus& status) {
            ++status.volume_revision;
            status.volume = volume / full_volume;
        });
    }
    co_return Result<>();
}

Error refusal(std::string_view step, std::string_view mime, std::string_view reason) {
    return Error(fmt::format("refused:{}:{}:{}", step, mime, reason));
}

// Returns what the renderer tells of the former film once that has stopped.
Task<Result<PositionInfo>> stop_former_film(Renderer renderer, LoadTicket ticket) {
    const auto info = co_await renderer.transport_info();
    QV_CO_TRY(ticket.check());
    if (!info && info.error().kind() == ErrorKind::timed_out)
        co_return PositionInfo();  // it may have to wake up
    if (info && info->state == "TRANSITIONING")
        co_await wait_while_busy(renderer, ticket, opening_timeout, Busy::opening);
    QV_CO_TRY(ticket.check());
    // One that plays nothing may refuse this.
    static_cast<void>(co_await renderer.stop());
    QV_CO_TRY(ticket.check());
    // It may say at once that it has stopped, and would then stop the next film as well.
    co_await net::sleep_for(busy_poll_interval);
    co_await wait_while_busy(renderer, ticket, stop_timeout, Busy::opening_or_playing);
    QV_CO_TRY(ticket.check());
    const auto former = co_await renderer.position_info();
    QV_CO_TRY(ticket.check());
    co_return former.value_or(PositionInfo());
}

// A renderer refuses Play while it still opens the media, and some begin by themselves.
Task<Result<>> start_playing(Renderer renderer, LoadTicket ticket, std::string mime,
                             net::Clock::time_point deadline) {
    for (bool was_transitioning = false;;) {
        QV_CO_TRY(ticket.check());
        const auto played = co_await renderer.play();
        if (played) co_return Result<>();
        QV_CO_TRY(ticket.check());
        const auto info = co_await renderer.transport_info();
        if (info && info->failed) co_return fail(refusal("play", mime, "renderer reported ERROR_OCCURRED"));
        if (info && info->state == "PLAYING") co_return Result<>();
        if (info && info->state == "TRANSITIONING") was_transitioning = true;
        if (net::time_after(play_retry_interval) >= deadline) {
            if (was_transitioning) co_return Result<>();
            if (!info) co_return fail(info.error());
            co_return fail(refusal("play", mime, played.error().message()));
        }
        co_await net::sleep_for(play_retry_interval);
    }
}

// Returns whether the renderer does nothing while the viewer waits for it to play.
Task<bool> follow_opening(SharedSession session) {
    const auto poll = co_await poll_playback(session->renderer);
    if (!poll) co_return false;
    co_return session->status.with([&](DlnaStatus& status) {
        status.follow_opening(*poll);
        const auto control = status.last_play_or_pause.lock();
        return poll->transport.is_idle() && control && control->plays && control->film == status.film;
    });
}

// A renderer that opens a film may swallow or refuse what it is told, so this waits until the film runs, or
// has had its time. A "play" may be what it takes to open it.
Task<> wait_while_opening(SharedSession session, std::function<bool()> is_wanted) {
    for (bool needs_play = false; !needs_play && is_wanted();) {
        if (!session->status.get().is_opening(net::now())) co_return;
        co_await net::sleep_for(seekable_poll_interval);
        needs_play = co_await follow_opening(session);
    }
}

// Returns whether the film is gone.
bool follow_film(const SharedSession& session, const Poll& poll) {
    return session->status.with([&](DlnaStatus& status) { return status.follow_film(poll); });
}

// Its own remote control may have stopped the film since the last poll, and a Play would begin it anew.
Task<bool> has_lost_film(SharedSession session) {
    const auto info = co_await session->renderer.transport_info();
    if (info && info->is_open() && !session->status.get().is_over()) co_return false;
    const auto poll = co_await poll_playback(session->renderer);
    if (poll) follow_film(session, *poll);
    co_return poll && session->status.get().has_lost_film(*poll);
}

// The turn of a control that has begun.
struct HeldTurn {
    SharedFilm film;
    Turn turn;
    std::optional<net::Mutex::Guard> before;
};

// Lets those go first who wait behind it.
Task<> give_way(SharedSession session, HeldTurn& held) {
    auto next = session->status.with([&](const DlnaStatus&) -> std::optional<Turn> {
        if (held.film->last_turn == held.turn.own_place) return std::nullopt;
        return held.film->take_turn();
    });
    if (!next) co_return;
    const auto before = next->before;
    std::swap(held.turn, *next);
    next.reset();
    held.before = co_await before->lock();
}

enum class Outcome {
    done,
    not_wanted,   // any more, and not done
    has_no_film,  // the renderer has stopped or forgotten it
};

Task<Result<>> send_once(const Renderer& renderer, std::string_view action, double position) {
    if (action == "seek") return renderer.seek_renderer(position);
    return action == "play" ? renderer.play() : renderer.pause();
}

// A renderer may refuse "play", "pause" or "seek" while it buffers, for a moment after that or after the
// control before, or because it does so already. It gets it again until it has had its time. `held` may be
// nullptr.
Task<Result<Outcome>> send_control(SharedSession session, std::string action, double position,
                                   std::function<bool()> is_wanted, HeldTurn* held) {
    const std::string_view wanted_state = action == "play"    ? "PLAYING"
                                          : action == "pause" ? "PAUSED_PLAYBACK"
                                                              : "";
    const auto buffering_deadline = net::time_after(seekable_timeout);
    for (auto deadline = net::time_after(refusal_timeout);;) {
        if (!is_wanted()) co_return Outcome::not_wanted;
        auto sending = send_once(session->renderer, action, position);
        const auto sent = co_await std::move(sending);
        // It may swallow a pause until it tells of the film.
        if (sent && !(action == "pause" && session->status.get().told_before_opening))
            co_return Outcome::done;
        const auto outcome = sent ? Result<Outcome>(Outcome::done) : fail(sent.error());
        const auto failure = sent ? ErrorKind::other : sent.error().kind();
        // It may play before it answers.
        if (failure == ErrorKind::unsupported || (failure == ErrorKind::timed_out && action != "play"))
            co_return outcome;
        co_await net::sleep_for(refusal_interval);  // until then it may tell what it did before
        const auto poll = co_await poll_playback(session->renderer);
        if (!poll || follow_film(session, *poll)) co_return outcome;
        if (poll->transport.state == wanted_state) co_return Outcome::done;
        const bool is_late = net::now() >= deadline;
        const DlnaStatus status = session->status.get();
        // Right behind a jump it may call itself stopped while it buffers. Otherwise another window may have
        // stopped it to load a film, which is not to be controlled.
        if (poll->transport.is_idle() && (action == "play" || status.measured_at || is_late)) {
            if (action != "pause" && status.has_lost_film(*poll)) co_return Outcome::has_no_film;
            if (action != "play") co_return outcome;
        }
        if ((sent || poll->transport.state == "TRANSITIONING") && net::now() < buffering_deadline) {
            deadline = net::time_after(refusal_timeout);
        } else if (is_late) {
            co_return outcome;
        }
        if (held != nullptr && is_wanted()) co_await give_way(session, *held);
    }
}

Task<Result<>> seek_to_start(SharedSession session, DlnaTicket ticket) {
    const SharedFilm film = ticket.load->film;
    // The viewer may choose another place meanwhile: his seek follows the load.
    const auto is_wanted = [=] {
        const auto seek = session->status.get().last_seek.lock();
        return ticket.check() && !(seek && seek->film == film);
    };
    co_await wait_while_opening(session, is_wanted);
    QV_CO_TRY(ticket.check());
    // If it still opens the film, apply() finds out that it has to go there.
    if (session->status.get().is_taken_over || session->status.get().is_opening(net::now()))
        co_return Result<>();
    const auto sought = co_await send_control(session, "seek", film->start, is_wanted, nullptr);
    if (!sought) platform::log_line("[dlna] the film starts at its beginning: {}", sought.error().message());
    if (sought && *sought == Outcome::done) {
        session->status.with([&](DlnaStatus& status) { status.note_accepted_seek(film->start); });
    }
    co_return Result<>();
}

Task<Result<>> send_load(SharedSession session, DlnaTicket ticket, MediaResource media) {
    const Renderer& renderer = session->renderer;
    QV_CO_TRY(const PositionInfo former, co_await stop_former_film(renderer, ticket));
    const auto deadline = net::time_after(play_timeout);
    const auto set = co_await renderer.set_media(media);
    if (!set && is_upnp_error(set.error()))
        co_return fail(refusal("set_uri", media.mime, set.error().message()));
    if (!set) co_return fail(set.error());
    QV_CO_TRY(co_await start_playing(renderer, ticket, media.mime, deadline));
    session->status.with([&](DlnaStatus& status) {
        status.told_before_opening = former;
        status.opening_deadline = net::time_after(seekable_timeout);
    });
    // Its own remote control may stop it before the next poll.
    static_cast<void>(co_await follow_opening(session));
    if (ticket.load->film->start <= min_start_seconds) co_return Result<>();
    co_return co_await seek_to_start(session, ticket);
}

struct FilmControl {
    std::string action;
    std::shared_ptr<const Wish> wish;
    std::optional<Turn> turn;
    bool is_early = false;                   // the film was still being opened
    std::optional<cast::LoadTicket> ticket;  // with which "play" may load the film again
};

// From the call on, so that it is for the film of that moment.
FilmControl take_control(DlnaStatus& status, std::string action, double position) {
    const SharedFilm film = status.newest_film();
    auto wish = std::make_shared<const Wish>(Wish{film, position, action == "play"});
    (action == "seek" ? status.last_seek : status.last_play_or_pause) = wish;
    return {.action = std::move(action),
            .wish = std::move(wish),
            .turn = film->take_turn(),
            .is_early = film != status.film || status.state == "loading" || status.is_opening(net::now()),
            .ticket = {}};
}

// Not once the next film or a later control of its kind has taken its place.
bool is_wanted(const DlnaStatus& status, const FilmControl& control) {
    const SharedFilm& film = control.wish->film;
    if (control.action == "seek") return status.film == film && status.last_seek.lock() == control.wish;
    // If the film has failed to come, the one before plays on.
    return status.film->number <= film->number && status.last_play_or_pause.lock() == control.wish;
}

// The film is gone as soon as another window has loaded one.
Result<> check_film(const SharedSession& session) {
    if (session->has_ended) return fail("not connected");
    if (session->status.get().is_taken_over) return fail("the renderer has another film");
    return {};
}

// With it "play" has a film that is over loaded once more, as any other is.
struct NextLoad {
    DlnaTicket ticket;
    MediaResource media;
};

NextLoad expect_film_again(DlnaStatus& status, LoadTicket ticket) {
    MediaResource media = status.media;
    if (media.duration == 0) media.duration = status.duration;
    auto load = status.expect_film_again(ticket.number());
    return {{std::move(ticket), std::move(load)}, std::move(media)};
}

// A seek in a film that is over says where "play" goes on. Neither counts if something else is wanted by now.
Result<std::optional<NextLoad>> control_stopped_film(const SharedSession& session,
                                                     const FilmControl& control) {
    if (session->has_ended) return fail("not connected");
    return session->status.with([&](DlnaStatus& status) -> std::optional<NextLoad> {
        if (!is_wanted(status, control) || status.newest_film() != status.film) return std::nullopt;
        if (control.action == "play") return expect_film_again(status, *control.ticket);
        status.note_seek(control.wish->position);
        return std::nullopt;
    });
}

// Returns the load with which "play" is to go on, once the turn of the control has ended.
Task<Result<std::optional<NextLoad>>> control_film(SharedSession session, FilmControl control) {
    // Its turn ends with this task, and not with whoever awaits it.
    HeldTurn held{control.wish->film, *std::exchange(control.turn, std::nullopt), std::nullopt};
    const auto before = held.turn.before;
    held.before = co_await before->lock();
    const auto is_still_wanted = [&] {
        return !session->has_ended && is_wanted(session->status.get(), control);
    };
    co_await wait_while_opening(session, is_still_wanted);
    const bool plays = control.action == "play";
    if (is_still_wanted() && (plays || (control.action == "seek" && session->status.get().is_over()))) {
        const bool is_over = co_await has_lost_film(session);
        if (is_over) co_return control_stopped_film(session, control);
    }
    if (!session->has_ended && !is_still_wanted()) co_return std::optional<NextLoad>();
    QV_CO_TRY(check_film(session));

    const auto sent =
        co_await send_control(session, control.action, control.wish->position, is_still_wanted, &held);
    if (sent && *sent == Outcome::has_no_film) co_return control_stopped_film(session, control);
    if (!session->has_ended && sent && *sent == Outcome::not_wanted) co_return std::optional<NextLoad>();
    if (!sent || session->has_ended) QV_CO_TRY(check_film(session));
    // A film that was loaded plays by itself, and some renderers refuse to be told.
    if (!sent && !(control.is_early && plays)) co_return fail(sent.error());
    if (!sent) co_return std::optional<NextLoad>();
    session->status.with([&](DlnaStatus& status) {
        if (status.film != control.wish->film || status.is_taken_over) return;
        if (control.action == "seek") return status.note_accepted_seek(control.wish->position);
        status.note_state(plays ? "playing" : "paused", net::now());
    });
    co_return std::optional<NextLoad>();
}

Task<Result<>> load_again(SharedSession session, NextLoad next) {
    const DlnaTicket ticket = next.ticket;
    const auto turn = co_await ticket.wait_for_turn();
    Result<> loaded;
    if (turn && !session->has_ended)
        loaded = co_await load_on_renderer(session, ticket, std::move(next.media));
    if (session->has_ended) co_return fail("not connected");
    if (!ticket.check()) co_return Result<>();  // the next film has taken its place
    co_return loaded;
}

Task<Result<>> control_or_load(SharedSession session, FilmControl control) {
    QV_CO_TRY(auto next, co_await control_film(session, std::move(control)));
    if (!next) co_return Result<>();
    co_return co_await load_again(session, *std::move(next));
}

// For a film that was over in the call.
Task<Result<>> play_stopped_film(SharedSession session, NextLoad next) {
    // Another window may have loaded one since the last poll.
    const auto poll = co_await poll_playback(session->renderer);
    if (poll) follow_film(session, *poll);
    QV_CO_TRY(check_film(session));
    co_return co_await load_again(session, std::move(next));
}

Task<Result<>> refuse(std::string reason) { co_return fail(std::move(reason)); }

}  // namespace

Task<> wait_while_busy(Renderer renderer, LoadTicket ticket, net::Clock::duration timeout, Busy with) {
    for (const auto deadline = net::time_after(timeout); net::now() < deadline && ticket.check();) {
        const auto info = co_await renderer.transport_info();
        if (!info) co_return;
        if (info->state != "TRANSITIONING" && !(info->is_open() && with == Busy::opening_or_playing))
            co_return;
        co_await net::sleep_for(busy_poll_interval);
    }
}

Task<bool> poll_into_status(SharedSession session) {
    const DlnaStatus before = session->status.get();
    const auto began = net::now();
    auto poll = co_await poll_playback(session->renderer);
    if (!poll) {
        const auto time = std::max<net::Clock::duration>(net::now() - began, poll_interval);
        session->status.with([&](DlnaStatus& status) { status.unanswered_time += time; });
        co_return false;
    }
    poll->revision = before.revision;
    poll->volume_revision = before.volume_revision;
    if (session->renderer.rendering_url()) {
        const auto volume = co_await session->renderer.volume();
        if (volume) poll->volume = std::min(*volume / full_volume, 1.0);
    }
    co_return session->status.with([&](DlnaStatus& status) { return status.apply(*poll); });
}

Task<> run_dlna_session(SharedSession session) {
    for (net::Interval polls(poll_interval);;) {
        co_await polls.tick();
        if (!co_await poll_into_status(session)) continue;
        auto seek = session->status.with([](DlnaStatus& status) -> std::optional<FilmControl> {
            if (status.newest_film() != status.film) return std::nullopt;
            return take_control(status, "seek", status.position);
        });
        if (seek) static_cast<void>(co_await control_film(session, *std::move(seek)));
    }
}

Task<Result<>> control_renderer(SharedSession session, std::string action, std::optional<double> value,
                                cast::LoadTicket ticket) {
    if (is_one_of(action, "volume", "mute"))
        return control_sound(std::move(session), std::move(action), value);
    if (!is_one_of(action, "play", "pause", "seek")) return refuse("unknown action " + action);
    auto next = session->status.with([&](DlnaStatus& status) -> std::variant<NextLoad, FilmControl> {
        if (action == "play" && status.is_known_to_be_over()) return expect_film_again(status, ticket);
        if (action != "play") status.film->replays = 0;
        auto control = take_control(status, std::move(action), valid_position(value.value_or(0)));
        control.ticket = std::move(ticket);
        return control;
    });
    if (auto* load = std::get_if<NextLoad>(&next))
        return play_stopped_film(std::move(session), std::move(*load));
    return control_or_load(std::move(session), std::get<FilmControl>(std::move(next)));
}

Task<Result<>> load_on_renderer(SharedSession session, DlnaTicket ticket, MediaResource media) {
    std::optional<Turn> former;
    const auto begun = session->status.with([&](DlnaStatus& status) {
        auto current = ticket.check();
        if (!current) return current;
        former = status.film->take_turn();
        status.begin_load(ticket.load->film, media);
        return current;
    });
    if (!begun) co_return begun;
    // A control that is under way must not reach the next film.
    static_cast<void>(co_await net::with_timeout(control_timeout, former->before->lock()));
    const auto loaded = co_await send_load(session, ticket, std::move(media));
    // Whoever superseded it may have taken the media away, which is no fault of the renderer.
    const auto current = loaded ? Result<>() : ticket.check();
    session->status.with(
        [&](DlnaStatus& status) { loaded || !current ? status.accept_load() : status.fail_load(); });
    if (!current) co_return current;
    co_return loaded;
}

}  // namespace qv::dlna
