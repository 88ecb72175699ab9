#include "engine/torrent/session/session.h"
#include "net/on_pool.h"
#include "src/commands/registry/record_argument.h"
#include "src/torrent/commands/torrent_commands.h"
#include "src/torrent/session/route.h"

namespace qv::torrent {
namespace {

using ModulePtr = std::shared_ptr<TorrentModuleState>;

template <class T>
net::Task<Result<bool>> set_preference(ModulePtr module, T SessionPrefs::*field, Result<T> value) {
    if (!value) co_return fail(value.error());
    const std::function<void(SessionPrefs&)> change = [&](SessionPrefs& prefs) { prefs.*field = *value; };
    co_return co_await module->stop_session_if_changed(change);
}

net::Task<Result<PortStatus>> port_status(ModulePtr module, PortMappingQuery ask_router, bool on) {
    if (!on) co_return PortStatus{.state = "off"};
    const SessionPtr session = module->torrents()->session();
    const std::optional<Endpoint> listening = session ? session->listen_address() : std::nullopt;
    if (!listening) co_return PortStatus{.state = "no_session"};
    co_return co_await ask_router(listening->port);
}

net::Task<Json> net_interfaces() {
    const auto report = co_await net::on_pool(collect_net_interfaces);
    co_return report.value_or(describe_interfaces({}, std::nullopt));
}

}  // namespace

void add_network_commands(commands::Commands& commands, const ModulePtr& module,
                          PortMappingQuery ask_router) {
    commands.implement("torrents", "torrentSetSeeding", [module](bool seeding) {
        return set_preference<bool>(module, &SessionPrefs::seeding, seeding);
    });
    commands.implement("torrents", "torrentSetPortForward", [module](bool on) {
        return set_preference<bool>(module, &SessionPrefs::port_forward, on);
    });
    commands.implement("torrents", "torrentSetProxy", [module](std::string url) {
        return set_preference<std::string>(module, &SessionPrefs::proxy, std::move(url));
    });
    commands.implement("torrents", "torrentSetEncryption", [module](const Json& mode) {
        return set_preference(module, &SessionPrefs::encryption,
                              commands::read_record<EncryptionMode>(mode, "mode"));
    });
    commands.implement("torrents", "torrentSetRoute", [module](const Json& route) {
        return set_preference(module, &SessionPrefs::route, commands::read_record<Route>(route, "route"));
    });
    commands.implement("torrents", "torrentPortStatus", [module, ask = std::move(ask_router)](bool on) {
        return port_status(module, ask, on);
    });
    commands.implement("torrents", "netInterfaces", net_interfaces);
}

}  // namespace qv::torrent
