#include "engine/torrent/discovery/port_forwarding.h"

#include <fmt/core.h>
#include <miniupnpc/miniupnpc.h>
#include <miniupnpc/upnpcommands.h>

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "net/runtime.h"
#include "platform/library.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "tavex::upnp";

// A mapping that a crash leaves behind runs out by itself.
constexpr std::chrono::seconds lease_duration = 20min;
constexpr auto renewal_period = lease_duration / 2;
constexpr auto retry_period = 2min;
constexpr int discovery_timeout_ms = 2000;
constexpr unsigned char discovery_ttl = 2;
constexpr int only_permanent_leases_supported = 725;
constexpr int upnp_device_is_no_gateway = 3;
constexpr std::array protocols{"TCP", "UDP"};

struct Miniupnpc {
    decltype(&upnpDiscover) discover = nullptr;
    decltype(&freeUPNPDevlist) free_devices = nullptr;
    decltype(&UPNP_GetValidIGD) choose_gateway = nullptr;
    decltype(&FreeUPNPUrls) free_urls = nullptr;
    decltype(&UPNP_AddPortMapping) add_mapping = nullptr;
    decltype(&UPNP_DeletePortMapping) delete_mapping = nullptr;
};

Result<Miniupnpc> load_miniupnpc() {
    QV_TRY(const auto library,
           platform::Library::load(fmt::format("libminiupnpc.so.{}", MINIUPNPC_API_VERSION)));
    Miniupnpc upnp;
    const auto find = [&]<class Signature>(Signature*& function, const char* name) -> Result<> {
        QV_TRY(function, library.function<Signature>(name));
        return {};
    };
    QV_TRY(find(upnp.discover, "upnpDiscover"));
    QV_TRY(find(upnp.free_devices, "freeUPNPDevlist"));
    QV_TRY(find(upnp.choose_gateway, "UPNP_GetValidIGD"));
    QV_TRY(find(upnp.free_urls, "FreeUPNPUrls"));
    QV_TRY(find(upnp.add_mapping, "UPNP_AddPortMapping"));
    QV_TRY(find(upnp.delete_mapping, "UPNP_DeletePortMapping"));
    return upnp;
}

struct Gateway {
    std::string control_url;
    std::string service_type;
    std::string our_address;
};

// Every call blocks on the network, the destructor included.
class PortMapper {
public:
    PortMapper(const Miniupnpc& upnp, std::uint16_t port, std::string device)
        : upnp_(upnp), port_(std::to_string(port)), device_(std::move(device)) {}
    PortMapper(PortMapper&&) = delete;

    // Only what this object has mapped: the other protocol's port may belong to another machine.
    ~PortMapper() {
        for (const char* protocol : mapped_) {
            upnp_.delete_mapping(gateway_.control_url.c_str(), gateway_.service_type.c_str(), port_.c_str(),
                                 protocol, nullptr);
        }
    }

    // Looks for the gateway each time: the machine may have moved to another network.
    Result<> renew() {
        QV_TRY(gateway_, find_gateway());
        mapped_.clear();
        for (const char* protocol : protocols) {
            int status = add_mapping(protocol, lease_duration);
            if (status == only_permanent_leases_supported) status = add_mapping(protocol, 0s);
            if (status != UPNPCOMMAND_SUCCESS) {
                return fail(fmt::format("the gateway refused the {} port (UPnP error {})", protocol, status));
            }
            mapped_.push_back(protocol);
        }
        return {};
    }

private:
    Result<Gateway> find_gateway() const {
        const std::unique_ptr<UPNPDev, decltype(upnp_.free_devices)> devices(
            upnp_.discover(discovery_timeout_ms, device_.empty() ? nullptr : device_.c_str(),
                           /*minissdpdsock=*/"", UPNP_LOCAL_PORT_ANY, /*ipv6=*/0, discovery_ttl, nullptr),
            upnp_.free_devices);
        UPNPUrls urls{};
        const std::unique_ptr<UPNPUrls, decltype(upnp_.free_urls)> urls_owner(&urls, upnp_.free_urls);
        IGDdatas data{};
        std::array<char, 64> our_address{};
        const int found = upnp_.choose_gateway(devices.get(), &urls, &data, our_address.data(),
                                               static_cast<int>(our_address.size()));
        if (found <= 0 || found == upnp_device_is_no_gateway || urls.controlURL == nullptr) {
            return fail("no UPnP gateway found", ErrorKind::not_found);
        }
        return Gateway{urls.controlURL, data.first.servicetype, our_address.data()};
    }

    int add_mapping(const char* protocol, std::chrono::seconds lease) const {
        return upnp_.add_mapping(gateway_.control_url.c_str(), gateway_.service_type.c_str(), port_.c_str(),
                                 port_.c_str(), gateway_.our_address.c_str(), "tavex", protocol, nullptr,
                                 std::to_string(lease.count()).c_str());
    }

    Miniupnpc upnp_;
    std::string port_;
    std::string device_;
    Gateway gateway_;
    std::vector<const char*> mapped_;
};

// Whoever lets go of the mapper last, it is destroyed on the blocking pool.
Result<std::shared_ptr<PortMapper>> make_mapper(std::uint16_t port, const std::string& device) {
    QV_TRY(const auto upnp, load_miniupnpc());
    return std::shared_ptr<PortMapper>(new PortMapper(upnp, port, device), [](PortMapper* mapper) {
        net::spawn_blocking([mapper] { delete mapper; });
    });
}

}  // namespace

net::Task<Result<>> forward_port(std::uint16_t port, std::string device) {
    auto loading = net::spawn_blocking([port, device] { return make_mapper(port, device); });
    QV_CO_TRY(auto loaded, co_await loading);
    QV_CO_TRY(const auto mapper, std::move(loaded));
    for (;;) {
        auto renewing = net::spawn_blocking([mapper] { return mapper->renew(); });
        QV_CO_TRY(const Result<> renewed, co_await renewing);
        if (renewed) {
            platform::log_debug(log_target, "port forwarded port={}", port);
            co_await net::sleep_for(renewal_period);
        } else {
            platform::log_debug(log_target, "error forwarding port: {} port={}", renewed.error().message(),
                                port);
            co_await net::sleep_for(retry_period);
        }
    }
}

}  // namespace qv::engine
