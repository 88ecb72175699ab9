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
    DlnaSession(DeviceClient client, DlnaDeviceInfo chosen,
                std::shared_ptr<net::Mutex> lock = std::make_shared<net::Mutex>())
        : device(std::move(chosen)),
          renderer(std::move(client), device.control_url, device.rendering_url),
          control_lock(std::move(lock)) {}

    const DlnaDeviceInfo device;
    const Renderer renderer;
    platform::Locked<DlnaStatus> status;
    // Makes controls take turns, in all sessions on this renderer.
    const std::shared_ptr<net::Mutex> control_lock;
    std::atomic<bool> has_ended = false;  // then those that still wait are not sent
};
using SharedSession = std::shared_ptr<DlnaSession>;

// Waits until the renderer does none of this, but not for longer than `timeout` and a request, nor once the
// ticket is superseded. Some crash if they are to stop while they still open a film.
enum class Busy { opening, opening_or_playing };
net::Task<> wait_while_busy(Renderer renderer, cast::LoadTicket ticket, std::chrono::milliseconds timeout,
                            Busy with);

// Polls the renderer into the status once.
net::Task<> poll_into_status(SharedSession session);
// Does so again and again. Never ends by itself.
net::Task<> run_dlna_session(SharedSession session);

// "play", "pause", "seek", "volume" or "mute". The first three are meant for the film of the moment: if the
// next one takes its place before their turn, they are not sent. The call itself, before the task runs, notes
// which film that is and where a seek leads.
net::Task<Result<>> control_renderer(SharedSession session, std::string action, std::optional<double> value);

// Has the renderer play the media from `position`. The caller holds the ticket's turn. Fails with
// "superseded", "refused:set_uri:MIME:…", "refused:play:MIME:…" or the words of a failed request.
net::Task<Result<>> load_on_renderer(SharedSession session, cast::LoadTicket ticket, MediaResource media,
                                     double position);

}  // namespace qv::dlna
