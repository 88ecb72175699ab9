#include "engine/torrent/discovery/port_forwarding.h"

#include <fmt/core.h>

#include <array>
#include <optional>
#include <set>

#include "base/text.h"
#include "engine/torrent/discovery/upnp_gateway.h"
#include "net/cancel.h"
#include "net/race.h"
#include "net/runtime.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "tavex::upnp";

// A mapping that a crash leaves behind runs out by itself.
constexpr std::chrono::seconds lease_duration = 20min;
constexpr std::chrono::seconds renewal_period = lease_duration / 2;
constexpr std::chrono::seconds retry_period = 2min;
constexpr std::string_view only_permanent_leases_supported = "725";
constexpr std::array<std::string_view, 2> protocols{"TCP", "UDP"};

class PortMapper {
public:
    PortMapper(UpnpClient upnp, std::uint16_t port) : upnp_(std::move(upnp)), port_(std::to_string(port)) {}

    // Looks for the gateway each time: the machine may have moved to another network.
    net::Task<Result<>> renew(net::CancelToken stop) {
        QV_CO_TRY(const UpnpGateway found, co_await net::run_under(stop, upnp_.find_gateway()));
        if (gateway_ != found) mapped_.clear();
        gateway_ = found;
        for (const std::string_view protocol : protocols) {
            QV_CO_TRY(UpnpResponse response, co_await add_mapping(found, protocol, lease_duration));
            if (response.value_of("errorCode") == only_permanent_leases_supported) {
                QV_CO_TRY(response, co_await add_mapping(found, protocol, 0s));
            }
            if (!response.succeeded) {
                co_return fail(fmt::format("the gateway refused the {} port (UPnP error {})", protocol,
                                           qv::quoted(response.value_of("errorCode"))));
            }
            mapped_.insert(protocol);
        }
        co_return Result<>();
    }

    // Only what this object has mapped: the other protocol's port may belong to another machine.
    net::Task<> remove_mappings() const {
        if (!gateway_) co_return;
        for (const std::string_view protocol : mapped_) {
            // After a failure the lease runs out by itself.
            static_cast<void>(co_await upnp_.call(*gateway_, "DeletePortMapping", mapping_key(protocol)));
        }
    }

private:
    UpnpClient::Arguments mapping_key(std::string_view protocol) const {
        return {{"NewRemoteHost", ""}, {"NewExternalPort", port_}, {"NewProtocol", std::string(protocol)}};
    }

    net::Task<Result<UpnpResponse>> add_mapping(const UpnpGateway& gateway, std::string_view protocol,
                                                std::chrono::seconds lease) const {
        UpnpClient::Arguments arguments = mapping_key(protocol);
        arguments.insert(arguments.end(), {{"NewInternalPort", port_},
                                           {"NewInternalClient", gateway.our_address.text()},
                                           {"NewEnabled", "1"},
                                           {"NewPortMappingDescription", "tavex"},
                                           {"NewLeaseDuration", std::to_string(lease.count())}});
        return upnp_.call(gateway, "AddPortMapping", std::move(arguments));
    }

    UpnpClient upnp_;
    std::string port_;
    std::optional<UpnpGateway> gateway_;
    std::set<std::string_view> mapped_;  // protocols
};

// Is stopped and not dropped, so that it learns of a mapping that is just being made, and takes it back too.
net::Task<> keep_mapped(UpnpClient upnp, std::uint16_t port, net::CancelToken stop) {
    PortMapper mapper(std::move(upnp), port);
    while (!stop.is_cancelled()) {
        const Result<> renewed = co_await mapper.renew(stop);
        if (renewed) {
            platform::log_debug(log_target, "port forwarded port={}", port);
        } else {
            platform::log_debug(log_target, "error forwarding port: {} port={}", renewed.error().message(),
                                port);
        }
        const std::chrono::seconds delay = renewed ? renewal_period : retry_period;
        co_await net::race(net::sleep_for(delay), stop.cancelled());
    }
    co_await mapper.remove_mappings();
}

}  // namespace

net::Task<Result<>> forward_port(std::uint16_t port, std::string device) {
    auto loading = net::spawn_blocking([device] { return UpnpClient::create(device); });
    QV_CO_TRY(auto loaded, co_await loading);
    QV_CO_TRY(auto upnp, std::move(loaded));
    const net::CancelToken stop;
    const net::CancelGuard guard(stop);
    const auto mapping = net::spawn(keep_mapped(std::move(upnp), port, stop));
    co_await mapping.ended();
    co_return Result<>();
}

}  // namespace qv::engine
