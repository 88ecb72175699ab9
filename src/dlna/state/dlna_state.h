// Everything that is kept for DLNA renderers. The media server, the cache and the conversions are those of
// CastState. src/app/ owns it. Making it starts nothing and touches nothing. Any thread.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "net/runtime.h"
#include "src/dlna/renderer/discovery.h"
#include "src/dlna/state/session.h"

namespace qv::cast {
struct CastState;
}

namespace qv::dlna {

class DlnaState {
public:
    explicit DlnaState(std::shared_ptr<cast::CastState> shared) : casting(std::move(shared)) {}

    // Made at first use. It reaches this machine itself only when the fixed list names a renderer.
    DeviceClient client();

    // Replaces the session before, whose renderer plays on. On the same renderer that session goes on while
    // it has a film.
    void connect(DlnaDeviceInfo device);
    // Fails with "not connected".
    Result<SharedSession> current_dlna_renderer();

    // For a load that begins at `start`. To be called in the call that asks for it.
    DlnaTicket take_ticket(double start);

    // Supersedes all loads, stops the server and ends the session, all in the call. The task then stops the
    // renderer and returns where the viewer was or wanted to be, or 0.
    net::Task<double> stop_dlna_playback();

    // Ends the discovery and stops the renderer, also one whose disconnect is still under way. Blocks for at
    // most 900 ms, or 1.4 s if the renderer takes its time to play.
    void stop_dlna_at_exit();

    const std::shared_ptr<cast::CastState> casting;
    DlnaDiscovery discovery;
    cast::LoadQueue loads;

private:
    struct Connection {
        SharedSession session;
        net::AbortOnDrop polling;
    };
    struct Sessions {
        std::optional<Connection> connection;
        std::vector<SharedSession> stopping;  // ended, but their renderers may still play
    };
    using Slot = platform::Locked<Sessions>;

    // Returns the session that was connected, which is now among those stopping, or nullptr.
    SharedSession end_session();
    static net::Task<double> stop_renderer(std::shared_ptr<Slot> slot, SharedSession ended,
                                           cast::LoadTicket ticket, net::Clock::time_point load_deadline,
                                           std::optional<double> asked_position);
    static net::Task<> stop_at_exit(std::shared_ptr<Slot> slot, SharedSession ended, cast::LoadTicket ticket);

    std::once_flag client_made_;
    std::optional<DeviceClient> client_;
    const std::shared_ptr<Slot> slot_ = std::make_shared<Slot>();
};

}  // namespace qv::dlna
