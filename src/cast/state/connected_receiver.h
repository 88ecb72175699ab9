// The one Chromecast receiver that the viewer has chosen. Any thread; nothing waits for the receiver.
#pragma once

#include <optional>

#include "net/queue.h"
#include "net/runtime.h"
#include "platform/locked.h"
#include "src/cast/castv2/sender_protocol.h"
#include "src/cast/discovery/device_info.h"

namespace qv::cast {

struct CastSession {
    CastDeviceInfo device;
    net::Sender<CastCommand> commands;
    SharedStatus status;
    net::JoinHandle<> task;

    // Fails with "session ended" once the task has ended.
    Result<> send(CastCommand command) const;
    // The same; then the status no longer tells of the film before.
    Result<> load(Load load) const;
};

class ConnectedReceiver {
public:
    // Stops the session before, if any, and starts a new one.
    void connect(CastDeviceInfo device);
    // Stops the session and returns it. Its task says goodbye by itself.
    std::optional<CastSession> disconnect();
    // The task of the session that was stopped last.
    std::optional<net::JoinHandle<>> stopping_task() const;

    // One that has ended by itself stays here, with its last status. Fails with "not connected".
    Result<CastSession> session() const;

private:
    struct Slot {
        std::optional<CastSession> session;
        std::optional<CastSession> last_stopped;
    };
    platform::Locked<Slot> slot_;
};

}  // namespace qv::cast
