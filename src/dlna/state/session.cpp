#include "src/dlna/state/session.h"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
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
constexpr std::chrono::milliseconds busy_poll_interval{100};
constexpr double min_start_seconds = 1;
constexpr double full_volume = 100;

double valid_position(double seconds) { return std::isfinite(seconds) && seconds > 0 ? seconds : 0; }

Task<Result<Poll>> poll_playback(Renderer renderer) {
    Poll poll;
    QV_CO_TRY(poll.transport, co_await renderer.transport_info());
    const auto position = co_await renderer.position_info();
    poll.position = position.value_or(PositionInfo());
    poll.measured_at = net::now();
    co_return poll;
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

// Whether a renderer that plays tells of the next film by now.
bool is_next(const PositionInfo& film, const PositionInfo& former) {
    if (film.duration > 0 && film.duration != former.duration) return true;
    return film.position > 0.0 && (!(former.position > 0.0) || film.position < former.position);
}

// A seek straight after Play is swallowed or refused, so it waits until the film runs. Returns whether it saw
// that.
Task<Result<bool>> seek_to_start(SharedSession session, LoadTicket ticket, PositionInfo former) {
    const Renderer& renderer = session->renderer;
    const auto deadline = net::time_after(seekable_timeout);
    bool runs = false;
    while (!runs && net::now() < deadline) {
        co_await net::sleep_for(seekable_poll_interval);
        QV_CO_TRY(ticket.check());
        const auto poll = co_await poll_playback(renderer);
        if (!poll) continue;
        if (poll->transport.failed) co_return false;
        // The viewer may have paused it before it tells its own duration.
        runs = poll->transport.state == "PAUSED_PLAYBACK" ||
               (poll->transport.state == "PLAYING" && is_next(poll->position, former));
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
    // The viewer may have chosen one since the load began.
    if (session->status.get().position <= min_start_seconds) co_return false;
    co_return co_await seek_to_start(session, ticket, former);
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

Task<> run_dlna_session(SharedSession session) {
    for (net::Interval polls(poll_interval);;) {
        co_await polls.tick();
        co_await poll_into_status(session);
    }
}

Task<Result<>> control_renderer(SharedSession session, std::string action, std::optional<double> value) {
    const std::string film = session->status.get().loaded_url;
    const auto turn = co_await session->control_lock.lock();
    if (is_one_of(action, "volume", "mute")) co_return co_await control_sound(session, action, value);
    if (action == "play") {
        QV_CO_TRY(co_await session->renderer.play());
        session->status.with([](DlnaStatus& status) { status.note_state("playing", net::now()); });
    } else if (action == "pause") {
        QV_CO_TRY(co_await session->renderer.pause());
        session->status.with([](DlnaStatus& status) { status.note_state("paused", net::now()); });
    } else if (action == "seek") {
        const double target = valid_position(value.value_or(0));
        const bool is_settled = session->status.with([&](DlnaStatus& status) {
            if (status.loaded_url != film) return true;  // the next one has taken its place
            if (status.state != "loading") return false;
            status.note_seek(target);  // the load ends with this
            return true;
        });
        if (is_settled) co_return Result<>();
        QV_CO_TRY(co_await session->renderer.seek_renderer(target));
        session->status.with([&](DlnaStatus& status) {
            if (status.loaded_url == film) status.note_seek(target);
        });
    } else {
        co_return fail("unknown action " + action);
    }
    co_return Result<>();
}

Task<Result<>> load_on_renderer(SharedSession session, LoadTicket ticket, MediaResource media,
                                double position) {
    QV_CO_TRY(ticket.check());
    position = valid_position(position);
    session->status.with([&](DlnaStatus& status) { status.begin_load(media.url, position, media.duration); });
    const auto has_played = co_await send_load(session, ticket, std::move(media));
    if (has_played) {
        session->status.with([&](DlnaStatus& status) { status.accept_load(*has_played); });
        co_return Result<>();
    }
    // Whoever superseded it may have taken the media away, which is no fault of the renderer.
    if (const auto current = ticket.check(); !current) {
        session->status.with([](DlnaStatus& status) { status.abandon_load(); });
        co_return current;
    }
    session->status.with([](DlnaStatus& status) { status.fail_load(); });
    co_return fail(has_played.error());
}

}  // namespace qv::dlna
