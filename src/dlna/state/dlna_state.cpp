#include "src/dlna/state/dlna_state.h"

#include <algorithm>

#include "net/task_set.h"
#include "src/cast/discovery/fixed_receivers.h"
#include "src/cast/state/cast_state.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr std::chrono::milliseconds opening_timeout{500};
constexpr std::chrono::seconds stop_timeout{2};
constexpr std::chrono::milliseconds exit_timeout{900};
constexpr std::chrono::milliseconds late_exit_timeout{1400};  // with a Play that is obeyed late

// A Stop must come after the last control, and not while the renderer opens a film. Another player may have
// loaded one since the last poll.
Task<> prepare_stop(SharedSession ended, cast::LoadTicket ticket) {
    const Turn turn = ended->status.with([](DlnaStatus& status) { return status.film->take_turn(); });
    const auto before = co_await turn.before->lock();
    co_await wait_while_busy(ended->renderer, ticket, opening_timeout, Busy::opening);
    static_cast<void>(co_await poll_into_status(ended));
}

Task<> wait_for_all(net::TaskSet<> tasks) {
    while (!tasks.empty()) co_await tasks.wait_next();
}

}  // namespace

DeviceClient DlnaState::client() {
    std::call_once(client_made_, [this] {
        const auto fixed = cast::publish_cast_devices();
        client_.emplace(fixed && !fixed->dlna.empty());
    });
    return client_.value();
}

void DlnaState::connect(DlnaDeviceInfo device) {
    const auto is_same = [&](const SharedSession& other) {
        return other->renderer.control_url() == device.control_url &&
               other->renderer.rendering_url() == device.rendering_url;
    };
    const auto connected = current_dlna_renderer();
    if (connected && is_same(*connected) && (*connected)->status.get().has_film()) {
        return (*connected)->device.set(std::move(device));
    }
    const auto session = std::make_shared<DlnaSession>(client(), device);
    auto before = slot_->with([](const Sessions& sessions) { return sessions.stopping; });
    if (connected) {
        (*connected)->has_ended = true;
        before.push_back(*connected);
    }
    // A control of the session before may still be under way there.
    const auto same = std::ranges::find_if(before, is_same);
    if (same != before.end()) session->follow(**same);
    Connection connection{session, net::AbortOnDrop(net::spawn(run_dlna_session(session)))};
    slot_->with([&](Sessions& sessions) { sessions.connection = std::move(connection); });
}

Result<SharedSession> DlnaState::current_dlna_renderer() {
    return slot_->with([](const Sessions& sessions) -> Result<SharedSession> {
        if (!sessions.connection) return fail("not connected");
        return sessions.connection->session;
    });
}

DlnaTicket DlnaState::take_ticket(double start) {
    cast::LoadTicket ticket = loads.take_ticket();
    const auto expect = [&](DlnaStatus& status) { return status.expect_film(ticket.number(), start); };
    DlnaStatus nobody;
    const auto session = current_dlna_renderer();
    return {std::move(ticket), session ? (*session)->status.with(expect) : expect(nobody)};
}

Task<double> DlnaState::stop_dlna_playback() {
    // Before anything is dropped that still waits.
    const auto connected = current_dlna_renderer();
    const auto asked = connected ? (*connected)->status.get().asked_position() : std::nullopt;
    SharedSession ended = end_session();
    cast::LoadTicket ticket = loads.take_ticket();
    ticket.supersede_older();
    casting->stop_active_serving();
    return stop_renderer(slot_, std::move(ended), std::move(ticket), net::Clock::time_point::max(), asked);
}

void DlnaState::stop_dlna_at_exit() {
    discovery.stop_dlna_discovery();
    end_session();
    const auto stopping = slot_->with([](const Sessions& sessions) { return sessions.stopping; });
    if (stopping.empty()) return;
    const cast::LoadTicket ticket = loads.take_ticket();
    ticket.supersede_older();
    casting->stop_active_serving();
    net::TaskSet<> stops;
    for (const SharedSession& ended : stopping) stops.add(stop_at_exit(slot_, ended, ticket));
    // A renderer that does not answer is left as it is.
    static_cast<void>(net::block_on(net::with_timeout(late_exit_timeout, wait_for_all(std::move(stops)))));
}

Task<> DlnaState::stop_at_exit(std::shared_ptr<Slot> slot, SharedSession ended, cast::LoadTicket ticket) {
    const auto last_request =
        ended->status.with([](const DlnaStatus& status) { return status.film->last_turn; });
    auto stopping = stop_renderer(std::move(slot), ended, ticket, net::time_after(exit_timeout / 2), {});
    static_cast<void>(co_await net::with_timeout(exit_timeout, std::move(stopping)));
    if (last_request->try_lock()) co_return;
    // A slow renderer may begin the film only now, or already have one from the viewer's next player.
    const auto answered = co_await last_request->lock();
    const auto told = co_await ended->renderer.position_info();
    if (told && !told->url.empty() && told->url == ended->status.get().media.url)
        static_cast<void>(co_await ended->renderer.stop());
}

SharedSession DlnaState::end_session() {
    return slot_->with([](Sessions& sessions) -> SharedSession {
        const auto ended = std::exchange(sessions.connection, std::nullopt);
        if (!ended) return nullptr;
        ended->session->has_ended = true;
        return sessions.stopping.emplace_back(ended->session);
    });
}

Task<double> DlnaState::stop_renderer(std::shared_ptr<Slot> slot, SharedSession ended,
                                      cast::LoadTicket ticket, net::Clock::time_point load_deadline,
                                      std::optional<double> asked_position) {
    if (!ended) co_return 0;
    // The Stop must come after the last request of a load under way.
    const auto turn = co_await net::with_deadline(load_deadline, ticket.wait_for_turn());
    const bool is_loaded_anew = !turn && slot->with([&](const Sessions& sessions) {
        return sessions.connection &&
               sessions.connection->session->renderer.control_url() == ended->renderer.control_url();
    });
    if (!is_loaded_anew) {
        const auto deadline = std::min(net::time_after(opening_timeout), load_deadline);
        static_cast<void>(co_await net::with_deadline(deadline, prepare_stop(ended, ticket)));
    }
    if (!is_loaded_anew && !ended->status.get().is_taken_over) {
        // It may be switched off.
        static_cast<void>(co_await net::with_timeout(stop_timeout, ended->renderer.stop()));
    }
    slot->with([&](Sessions& sessions) { std::erase(sessions.stopping, ended); });
    co_return asked_position.value_or(ended->status.get().position);
}

}  // namespace qv::dlna
