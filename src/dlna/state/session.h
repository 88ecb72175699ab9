// The renderer that the viewer has chosen, and what can be done with it. Any thread.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "net/sync.h"
#include "platform/locked.h"
#include "src/cast/server/load_queue.h"
#include "src/dlna/renderer/device_info.h"
#include "src/dlna/state/status.h"

namespace qv::dlna {

struct DlnaSession {
    DlnaSession(DeviceClient client, DlnaDeviceInfo chosen)
        : renderer(std::move(client), chosen.control_url, chosen.rendering_url), device(std::move(chosen)) {}

    // Has the controls wait for those of the other one.
    void follow(DlnaSession& other) {
        sound_turns = other.sound_turns;
        const auto last = other.status.with([](DlnaStatus& before) { return before.film->last_turn; });
        status.with([&](DlnaStatus& now) { now.film->last_turn = last; });
    }

    const Renderer renderer;
    platform::Locked<DlnaDeviceInfo> device;
    platform::Locked<DlnaStatus> status;
    net::Mutex sound_turns;               // of the controls of volume and mute
    std::atomic<bool> has_ended = false;  // then controls that still wait are not sent
};
using SharedSession = std::shared_ptr<DlnaSession>;

struct DlnaTicket : cast::LoadTicket {
    std::shared_ptr<const FilmLoad> load;
};

// Waits until the renderer does none of this, but not for longer than `timeout` and a request, nor once the
// ticket is superseded. Some crash if they are to stop while they still open a film.
enum class Busy { opening, opening_or_playing };
net::Task<> wait_while_busy(Renderer renderer, cast::LoadTicket ticket, net::Clock::duration timeout,
                            Busy with);

// Polls the renderer into the status once, and returns what DlnaStatus::apply does.
net::Task<bool> poll_into_status(SharedSession session);
// Does so again and again, and repeats a swallowed seek. Never ends by itself.
net::Task<> run_dlna_session(SharedSession session);

// "play", "pause", "seek", "volume" or "mute". The first three are meant for the film that was loaded last,
// and wait until it is loaded. They are not sent if the next film, a later seek, or a later play or pause
// takes their place before their turn, and fail once somebody else has loaded a film. The call itself, before
// the task runs, notes what it wants of which film. The ticket, taken in the call, is for a "play" that has
// to load the film again, as it is over: that is a load like any other, and a seek before it says from where.
net::Task<Result<>> control_renderer(SharedSession session, std::string action, std::optional<double> value,
                                     cast::LoadTicket ticket);

// Has the renderer play the media from the film's start. The caller holds the ticket's turn. Fails with
// "superseded", "refused:set_uri:MIME:…", "refused:play:MIME:…" or the words of a failed request.
net::Task<Result<>> load_on_renderer(SharedSession session, DlnaTicket ticket, MediaResource media);

}  // namespace qv::dlna
