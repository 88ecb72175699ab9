#include <cmath>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "src/cast/commands/cast_commands.h"
#include "src/cast/commands/status_answer.h"
#include "src/cast/state/loads.h"
#include "src/home/logs/private_terms.h"

namespace qv::cast {

using OptionalText = std::optional<std::string>;

namespace {

std::optional<double> if_finite(double number) {
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
}

Result<CastCommand> control_command(std::string_view action, std::optional<double> value) {
    if (action == "play") return Play();
    if (action == "pause") return Pause();
    if (action == "seek") return Seek{value > 0.0 ? *value : 0};
    if (action == "volume") return SetVolume{value.value_or(1)};
    if (action == "mute") return SetMuted{value.value_or(0) != 0};
    return fail("unknown action");
}

StatusAnswer status_of(const CastState& state) {
    const auto session = state.receiver.session();
    if (!session) return {};
    const CastStatus status = session->status->get();
    return {.state = status.state,
            .error = status.error,
            .time = if_finite(status.position_now(net::now())),
            .duration = status.duration,
            .volume = status.volume,
            .muted = status.muted,
            .volume_known = status.control_type.has_value(),
            .volume_fixed = status.control_type == "fixed",
            .fetches = state.server.fetches(),
            .device = session->device.name};
}

net::Task<Result<std::string>> refuse(std::string reason) { co_return fail(std::move(reason)); }

net::Task<Result<std::string>> serve_torrent(const std::shared_ptr<CastState>& state,
                                             const std::string& info_hash, double index, std::string name,
                                             const std::string& device_ip, bool hidden) {
    if (!std::isfinite(index) || index < 0 || index != std::trunc(index)) {
        return refuse("bad file index " + shortest_decimal(index));
    }
    const auto device = IpAddress::parse(device_ip);
    if (!device) return refuse("bad device address");
    const ServedTorrent torrent{ascii_lower(info_hash), to_integer<std::uint64_t>(index)};
    return serve_without_loading(state, state->loads.take_ticket(), *device,
                                 torrent_item(torrent, std::move(name), hidden));
}

void add_discovery_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state) {
    commands.implement("cast", "castDiscoverStart", [state](const std::vector<std::string>& hints) {
        return state->discovery.start(hints);
    });
    commands.implement("cast", "castDiscoverStop", [state] { state->discovery.stop_cast_discovery(); });
    commands.implement("cast", "castDevices", [state] { return state->discovery.devices(); });
    commands.implement("cast", "castSecrets", [] {
        JsonArray secrets;
        for (std::string& term : home::private_terms()) {
            secrets.emplace_back(JsonObject{{"kind", "device"}, {"value", std::move(term)}});
        }
        return secrets;
    });
}

void add_session_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state) {
    commands.implement("cast", "castConnect", [state](Json record) -> Result<> {
        state->cache->report_undeleted_prepared_copies();
        QV_TRY(auto device, with_context(from_json<CastDeviceInfo>(std::move(record)), "device"));
        state->receiver.connect(std::move(device));
        return {};
    });
    commands.implement("cast", "castControl",
                       [state](const std::string& action, std::optional<double> value) -> Result<> {
                           QV_TRY(CastCommand command, control_command(action, value));
                           QV_TRY(const CastSession session, state->receiver.session());
                           return session.send(std::move(command));
                       });
    commands.implement("cast", "castStatus", [state] { return status_of(*state); });
    commands.implement("cast", "castDisconnect",
                       [state] { return if_finite(state->disconnect_cast_session()); });
}

// The tickets are taken in the calls, so the load that the interface asked for last is the one that wins.
void add_load_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state) {
    commands.implement_in_call_order(
        "cast", "castLoad",
        [state](std::string path, double position, OptionalText title, bool hidden, OptionalText hls) {
            return load_file_on_receiver(state, state->loads.take_ticket(), std::move(path), std::move(hls),
                                         {position, std::move(title), hidden});
        });
    commands.implement_in_call_order(
        "cast", "castLoadConverted", [state](double position, OptionalText title, bool hidden) {
            return load_conversion_on_receiver(state, state->loads.take_ticket(),
                                               {position, std::move(title), hidden});
        });
    commands.implement_in_call_order("cast", "castServeTorrent",
                                     [state](const std::string& info_hash, double index, std::string name,
                                             const std::string& device_ip, bool hidden) {
                                         return serve_torrent(state, info_hash, index, std::move(name),
                                                              device_ip, hidden);
                                     });
    commands.implement(
        "cast", "castLoadUrl",
        [state](std::string url, const std::string& name, double position, OptionalText title) -> Result<> {
            QV_TRY(const CastSession session, state->receiver.session());
            return session.load({.url = std::move(url),
                                 .title = std::move(title),
                                 .content_type = std::string(media_mime_for_extension(name)),
                                 .position = position});
        });
}

}  // namespace

void add_receiver_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state,
                           RendererDiagnosis diagnose_renderer) {
    add_discovery_commands(commands, state);
    add_session_commands(commands, state);
    add_load_commands(commands, state);
    commands.implement("cast", "castDiagnose",
                       [renderer = std::move(diagnose_renderer)](std::string ip, std::optional<double> port,
                                                                 OptionalText location) {
                           return diagnose_receiver(renderer, std::move(ip), port, std::move(location));
                       });
}

}  // namespace qv::cast
