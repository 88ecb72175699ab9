#include "src/dlna/state/dlna_state.h"

#include "src/cast/discovery/fixed_receivers.h"
#include "src/cast/state/cast_state.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr std::chrono::seconds stop_timeout{2};
constexpr std::chrono::milliseconds exit_timeout{900};

}  // namespace

DeviceClient DlnaState::client() {
    std::call_once(client_made_, [this] {
        const auto fixed = cast::publish_cast_devices();
        client_.emplace(fixed && !fixed->dlna.empty());
    });
    return client_.value();
}

void DlnaState::connect(DlnaDeviceInfo device) {
    const auto session = std::make_shared<DlnaSession>(client(), std::move(device));
    slot_->set(Connection{session, net::AbortOnDrop(net::spawn(run_dlna_session(session)))});
}

Result<SharedSession> DlnaState::current_dlna_renderer() {
    return slot_->with([](const auto& connection) -> Result<SharedSession> {
        if (!connection) return fail("not connected");
        return connection->session;
    });
}

Task<double> DlnaState::stop_dlna_playback() { return disconnect(net::Clock::time_point::max()); }

void DlnaState::stop_dlna_at_exit() {
    discovery.stop_dlna_discovery();
    if (!current_dlna_renderer()) return;
    // A renderer that does not answer is left as it is.
    static_cast<void>(
        net::block_on(net::with_timeout(exit_timeout, disconnect(net::time_after(exit_timeout / 2)))));
}

Task<double> DlnaState::disconnect(net::Clock::time_point load_deadline) {
    cast::LoadTicket ticket = loads.take_ticket();
    casting->stop_active_serving();
    const auto ended = slot_->with([](auto& connection) { return std::exchange(connection, std::nullopt); });
    return stop_renderer(slot_, ended ? ended->session : nullptr, std::move(ticket), load_deadline);
}

Task<double> DlnaState::stop_renderer(std::shared_ptr<Slot> slot, SharedSession ended,
                                      cast::LoadTicket ticket, net::Clock::time_point load_deadline) {
    if (!ended) co_return 0;
    // The Stop must come after the last request of a load under way.
    const auto turn = co_await net::with_deadline(load_deadline, ticket.wait_for_turn());
    const bool is_loaded_anew = !turn && slot->with([&](const auto& connection) {
        return connection && connection->session->device.control_url == ended->device.control_url;
    });
    if (!is_loaded_anew) {
        // It may be switched off.
        static_cast<void>(co_await net::with_timeout(stop_timeout, ended->renderer.stop()));
    }
    co_return ended->status.get().position;
}

}  // namespace qv::dlna
