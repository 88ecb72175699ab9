#include "src/dlna/state/session.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::dlna {

using cast::LoadTicket;
using net::Task;
using SharedPosition = std::shared_ptr<const double>;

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
    if (action == "mute") {
        const bool mute = value > 0.5;
        QV_CO_TRY(co_await session->renderer.set_mute(mute));
        session->status.with([&](DlnaStatus& status) { status.muted = mute; });
    } else {
        const auto volume = round_to_integer<unsigned>(clamp_number(value.value_or(1), 0, 1) * full_volume);
        QV_CO_TRY(co_await session->renderer.set_volume(volume));
        session->status.with([&](DlnaStatus& status) {
            ++status.revision;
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

// A seek straight after Play is swallowed or refused, so it waits until the film runs. Returns whether it saw
// that.
Task<Result<bool>> seek_to_start(SharedSession session, LoadTicket ticket) {
    const Renderer& renderer = session->renderer;
    const auto deadline = net::time_after(seekable_timeout);
    bool runs = false;
    while (!runs && net::now() < deadline) {
        co_await net::sleep_for(seekable_poll_interval);
        QV_CO_TRY(ticket.check());
        const auto poll = co_await poll_playback(renderer);
        if (!poll) continue;
        if (poll->transport.failed) co_return false;
        // Somebody may have paused it there before it tells its own duration.
        runs = poll->transport.state == "PAUSED_PLAYBACK" ||
               (poll->transport.state == "PLAYING" &&
                session->status.with([&](DlnaStatus& status) { return status.shows_loaded_film(*poll); }));
    }
    QV_CO_TRY(ticket.check());
    // The viewer may choose another place meanwhile.
    Result<> sought;
    for (double position = -1; sought && position != session->status.get().position;) {
        position = session->status.get().position;
        sought = co_await renderer.seek_renderer(position);
    }
    if (!sought) platform::log_line("[dlna] the film starts at its beginning: {}", sought.error().message());
    co_return runs;
}

// Returns whether the film was seen playing.
Task<Result<bool>> send_load(SharedSession session, LoadTicket ticket, MediaResource media) {
    const Renderer& renderer = session->renderer;
    QV_CO_TRY(const PositionInfo former, co_await stop_former_film(renderer, ticket));
    const auto deadline = net::time_after(play_timeout);
    const auto set = co_await renderer.set_media(media);
    if (!set && is_upnp_error(set.error()))
        co_return fail(refusal("set_uri", media.mime, set.error().message()));
    if (!set) co_return fail(set.error());
    QV_CO_TRY(co_await start_playing(renderer, ticket, media.mime, deadline));
    session->status.with([&](DlnaStatus& status) {
        status.has_sent_play = true;
        status.former = former;
    });
    // The viewer may have chosen one since the load began.
    if (session->status.get().position <= min_start_seconds) co_return false;
    co_return co_await seek_to_start(session, ticket);
}

// A load from the beginning does not wait until the film runs, so a seek behind it has to.
bool comes_too_early(DlnaStatus& status, std::uint64_t load, net::Clock::time_point deadline) {
    const bool is_opening = status.former && is_one_of(status.state, "buffering", "playing");
    if (!is_opening || status.loads != load) return false;
    if (net::now() < deadline) return true;
    status.former.reset();  // it does not tell
    return false;
}

// Returns the turn of a control behind all that were asked for before it. A seek may have to wait until the
// film runs, while others pass it; and it gives way to a later one: then there is none.
Task<std::optional<net::Mutex::Guard>> wait_for_turn(SharedSession session, SharedPosition sought,
                                                     std::uint64_t load) {
    if (!sought) co_return co_await session->control_lock->lock();
    const auto deadline = net::time_after(seekable_timeout);
    for (;;) {
        std::optional<net::Mutex::Guard> turn = co_await session->control_lock->lock();
        if (session->status.get().sought.lock() != sought) co_return std::nullopt;
        const bool waits = !session->has_ended && session->status.with([&](DlnaStatus& status) {
            return comes_too_early(status, load, deadline);
        });
        if (!waits) co_return turn;
        turn.reset();
        co_await net::sleep_for(seekable_poll_interval);
    }
}

// Returns whether the control has been dealt with without a request.
Result<bool> settle(DlnaStatus& status, std::string_view action, double target, std::uint64_t load) {
    if (status.loads != load) return true;  // the next film has taken the place of the one it was meant for
    const bool takes_pause_back = action == "play" && std::exchange(status.is_to_pause, false);
    if (status.state != "loading") return false;
    if (action == "pause" && !status.has_sent_play) return fail("the film is still being opened");
    // The load ends with these.
    if (action == "pause") status.is_to_pause = true;
    if (action == "seek") status.note_seek(target);
    return action != "play" || takes_pause_back || !status.has_sent_play;
}

Task<Result<>> send_control(Renderer renderer, std::string action, double target) {
    if (action == "play") co_return co_await renderer.play();
    if (action == "pause") co_return co_await renderer.pause();
    co_return co_await renderer.seek_renderer(target);
}

// For the viewer who has paused the film while it was loaded, unless a Play has had its turn since.
Task<Result<>> pause_loaded_film(SharedSession session) {
    const auto turn = co_await session->control_lock->lock();
    if (session->has_ended || !session->status.get().is_to_pause) co_return Result<>();
    QV_CO_TRY(co_await session->renderer.pause());
    session->status.with([](DlnaStatus& status) { status.note_state("paused", net::now()); });
    co_return Result<>();
}

// `sought` is the target of a seek, and nullptr for others.
Task<Result<>> take_control(SharedSession session, std::string action, std::optional<double> value,
                            SharedPosition sought, std::uint64_t load) {
    const double target = sought ? *sought : 0;
    const auto turn = co_await wait_for_turn(session, sought, load);
    if (!turn) co_return Result<>();
    if (session->has_ended) co_return fail("not connected");
    if (is_one_of(action, "volume", "mute")) co_return co_await control_sound(session, action, value);
    if (!is_one_of(action, "play", "pause", "seek")) co_return fail("unknown action " + action);

    QV_CO_TRY(const bool is_settled,
              session->status.with([&](DlnaStatus& status) { return settle(status, action, target, load); }));
    if (is_settled) co_return Result<>();
    QV_CO_TRY(co_await send_control(session->renderer, action, target));
    session->status.with([&](DlnaStatus& status) {
        if (status.loads != load) return;
        if (action == "seek") return status.note_seek(target);
        status.note_state(action == "play" ? "playing" : "paused", net::now());
    });
    co_return Result<>();
}

}  // namespace

Task<> wait_while_busy(Renderer renderer, LoadTicket ticket, std::chrono::milliseconds timeout, Busy with) {
    for (const auto deadline = net::time_after(timeout); net::now() < deadline && ticket.check();) {
        const auto info = co_await renderer.transport_info();
        if (!info) co_return;
        const bool plays = is_one_of(info->state, "PLAYING", "PAUSED_PLAYBACK");
        if (info->state != "TRANSITIONING" && !(plays && with == Busy::opening_or_playing)) co_return;
        co_await net::sleep_for(busy_poll_interval);
    }
}

Task<> poll_into_status(SharedSession session) {
    const std::uint64_t revision = session->status.get().revision;
    const auto began = net::now();
    auto poll = co_await poll_playback(session->renderer);
    if (!poll) {
        const auto time = std::max<net::Clock::duration>(net::now() - began, poll_interval);
        session->status.with([&](DlnaStatus& status) { status.unanswered_time += time; });
        co_return;
    }
    poll->revision = revision;
    if (session->renderer.rendering_url()) {
        const auto volume = co_await session->renderer.volume();
        if (volume) poll->volume = *volume / full_volume;
    }
    session->status.with([&](DlnaStatus& status) { status.apply(*poll); });
}

Task<> run_dlna_session(SharedSession session) {
    for (net::Interval polls(poll_interval);;) {
        co_await polls.tick();
        co_await poll_into_status(session);
    }
}

Task<Result<>> control_renderer(SharedSession session, std::string action, std::optional<double> value) {
    SharedPosition sought;
    if (action == "seek") sought = std::make_shared<const double>(valid_position(value.value_or(0)));
    const std::uint64_t load = session->status.with([&](DlnaStatus& status) {
        if (sought) status.sought = sought;
        return status.loads;
    });
    return take_control(std::move(session), std::move(action), value, std::move(sought), load);
}

Task<Result<>> load_on_renderer(SharedSession session, LoadTicket ticket, MediaResource media,
                                double position) {
    // In one step, which drops the start that this load has noted but none that a newer one notes.
    const auto begun = session->status.with([&](DlnaStatus& status) {
        auto current = ticket.check();
        if (current) status.begin_load(media.url, valid_position(position), media.duration);
        return current;
    });
    if (!begun) co_return begun;
    // A control that is under way must not reach the next film.
    static_cast<void>(co_await net::with_timeout(control_timeout, session->control_lock->lock()));
    const auto has_played = co_await send_load(session, ticket, std::move(media));
    if (has_played) {
        const bool is_to_pause = session->status.with([&](DlnaStatus& status) {
            status.accept_load(*has_played);
            return status.is_to_pause;
        });
        if (!is_to_pause) co_return Result<>();
        const auto paused = co_await net::with_timeout(control_timeout, pause_loaded_film(session));
        if (!paused) platform::log_line("[dlna] the film plays on: {}", paused.error().message());
        co_return Result<>();
    }
    // Whoever superseded it may have taken the media away, which is no fault of the renderer.
    if (const auto current = ticket.check(); !current) {
        session->status.with([&](DlnaStatus& status) { status.accept_load(true); });
        co_return current;
    }
    session->status.with([](DlnaStatus& status) { status.fail_load(); });
    co_return fail(has_played.error());
}

}  // namespace qv::dlna
