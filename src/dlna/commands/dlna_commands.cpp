#include "src/dlna/commands/dlna_commands.h"

#include <utility>

#include "src/cast/commands/status_answer.h"
#include "src/dlna/state/loads.h"

namespace qv::dlna {

using OptionalText = std::optional<std::string>;
using State = std::shared_ptr<DlnaState>;

namespace {

net::Task<Result<>> refuse(Error reason) { co_return fail(std::move(reason)); }

cast::StatusAnswer status_of(DlnaState& state) {
    const auto session = state.current_dlna_renderer();
    if (!session) return {};
    DlnaStatus status = (*session)->status.get();
    // A load counts from its call on, also while it still waits and the film before plays.
    if (auto film = status.newest_film(); film != status.film)
        status.begin_load(film, {.duration = film->duration});
    const DlnaDeviceInfo device = (*session)->device.get();
    return {.state = status.is_unreachable() ? "error" : status.state,
            .error = status.is_unreachable() ? "unreachable" : status.error,
            .time = status.asked_position().value_or(status.position_now(net::now())),
            .duration = status.duration,
            .volume = status.volume,
            .muted = status.muted,
            .volume_known = status.volume_known,
            .volume_fixed = !device.rendering_url,
            .fetches = state.casting->server.fetches(),
            .device = device.name};
}

void add_discovery_commands(commands::Commands& commands, const State& state) {
    commands.implement("cast", "dlnaDiscoverStart", [state](const std::vector<std::string>& hints) {
        state->discovery.start(state->client(), hints);
    });
    commands.implement("cast", "dlnaDiscoverStop", [state] { state->discovery.stop_dlna_discovery(); });
    commands.implement("cast", "dlnaDevices", [state] { return state->discovery.devices(); });
}

// Each acts on the renderer that is connected at the time of its call.
void add_session_commands(commands::Commands& commands, const State& state) {
    commands.implement("cast", "dlnaConnect", [state](Json record) -> Result<> {
        state->casting->cache->report_undeleted_prepared_copies();
        QV_TRY(auto device, with_context(from_json<DlnaDeviceInfo>(std::move(record)), "device"));
        state->connect(std::move(device));
        return {};
    });
    commands.implement_in_call_order(
        "cast", "dlnaControl", [state](std::string action, std::optional<double> value) {
            const auto session = state->current_dlna_renderer();
            if (!session) return refuse(session.error());
            return control_renderer(*session, std::move(action), value, state->loads.take_ticket());
        });
    commands.implement("cast", "dlnaStatus", [state] { return status_of(*state); });
    commands.implement_in_call_order("cast", "dlnaDisconnect",
                                     [state] { return state->stop_dlna_playback(); });
}

// The tickets are taken in the calls, so the load that the interface asked for last is the one that wins.
void add_load_commands(commands::Commands& commands, const State& state) {
    commands.implement_in_call_order(
        "cast", "dlnaLoad",
        [state](std::string path, double position, OptionalText title, bool hidden, OptionalText subtitle) {
            return load_file(state, state->take_ticket(position), std::move(path), std::move(subtitle),
                             {.title = std::move(title), .hidden = hidden});
        });
    commands.implement_in_call_order("cast", "dlnaLoadUrl", [state](Json record) {
        auto args = with_context(from_json<Args>(std::move(record)), "load");
        if (!args) return refuse(args.error());
        const double start = args->position;
        return load_url(state, state->take_ticket(start), *std::move(args));
    });
    commands.implement_in_call_order("cast", "dlnaLoadConverted", [state](OptionalText title, bool hidden) {
        return load_conversion(state, state->take_ticket(0), {.title = std::move(title), .hidden = hidden});
    });
}

}  // namespace

void add_dlna_commands(commands::Commands& commands, const State& state) {
    add_discovery_commands(commands, state);
    add_session_commands(commands, state);
    add_load_commands(commands, state);
}

}  // namespace qv::dlna
