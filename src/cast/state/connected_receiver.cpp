#include "src/cast/state/connected_receiver.h"

#include <utility>

#include "net/race.h"
#include "src/cast/castv2/cast_session.h"

namespace qv::cast {

namespace {

constexpr std::chrono::milliseconds predecessor_grace{700};

// The STOP of an older session that arrived after the LAUNCH of this one would end this one's application.
net::Task<> run_after(net::JoinHandle<> older, net::Task<> session) {
    // An older one that is still connecting has launched nothing that it could stop.
    static_cast<void>(co_await net::with_timeout(predecessor_grace, older.ended()));
    co_await std::move(session);
}

}  // namespace

Result<> CastSession::send(CastCommand command) const {
    if (!commands.push(std::move(command))) return fail("session ended");
    return {};
}

Result<> CastSession::load(Load load) const {
    // Under the lock, so that all that the task says of the load comes after this.
    return status->with([&](CastStatus& now) -> Result<> {
        const double start = load.position;
        const bool has_played = now.position_at.has_value();
        const auto sent = send(std::move(load));
        // Where the window is to go on, should the receiver never play it.
        if (sent || !has_played) now.expect_film(start);
        QV_TRY(sent);
        ++now.queued_loads;
        if (now.state != "connecting") now.begin_load(start);
        return {};
    });
}

void ConnectedReceiver::connect(CastDeviceInfo device) {
    disconnect();
    net::Queue<CastCommand> commands;
    const auto status = std::make_shared<platform::Locked<CastStatus>>();
    net::Task<> task = run_cast_session(device.ip, device.port, status, std::move(commands.receiver));
    if (const auto older = slot_.get().last_stopped; older && older->device.ip == device.ip) {
        task = run_after(older->task, std::move(task));
    }
    slot_.set(
        {CastSession{std::move(device), std::move(commands.sender), status, net::spawn(std::move(task))}});
}

std::optional<CastSession> ConnectedReceiver::disconnect() {
    auto session = slot_.with([](Slot& slot) {
        if (slot.session) slot.last_stopped = slot.session;
        return std::exchange(slot.session, std::nullopt);
    });
    if (session) session->commands.push(Stop());
    return session;
}

std::optional<net::JoinHandle<>> ConnectedReceiver::stopping_task() const {
    if (const auto stopped = slot_.get().last_stopped) return stopped->task;
    return std::nullopt;
}

Result<CastSession> ConnectedReceiver::session() const {
    if (auto session = slot_.get().session) return *std::move(session);
    return fail("not connected");
}

}  // namespace qv::cast
