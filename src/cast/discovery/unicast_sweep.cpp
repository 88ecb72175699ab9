#include "src/cast/discovery/unicast_sweep.h"

#include <fmt/core.h>

#include <map>

#include "base/json_members.h"
#include "base/text.h"
#include "net/http_client.h"
#include "net/race.h"
#include "net/task_set.h"
#include "net/tcp.h"
#include "platform/log.h"
#include "src/cast/castv2/channel.h"
#include "src/cast/discovery/local_networks.h"
#include "src/home/logs/private_terms.h"

namespace qv::cast {

using net::Task;

namespace {

constexpr std::size_t max_probes = 128;
constexpr std::chrono::seconds connect_timeout{3};
constexpr std::chrono::seconds setup_timeout{2};
constexpr std::chrono::seconds sweep_pause{12};
constexpr std::uint64_t max_setup_size = 64 << 10;
constexpr std::uint64_t max_misses = 2;

struct UnicastDevice {
    CastDeviceInfo info;
    std::uint64_t last_seen = 0;  // the number of that sweep
};
using UnicastDevices = std::map<std::string, UnicastDevice>;

Task<bool> accepts_connections(Endpoint endpoint) {
    const auto stream = co_await net::with_timeout(connect_timeout, net::TcpStream::connect(endpoint));
    co_return stream.has_value();
}

Task<Result<Json>> fetch_setup_info(net::HttpClient http, IpAddress address) {
    QV_CO_TRY(Url url, Url::parse(fmt::format("http://{}:8008/setup/eureka_info?params=name,ssdp_udn",
                                              address.text())));
    net::HttpRequest request(std::move(url));
    request.body_limit = max_setup_size;
    QV_CO_TRY(auto response, co_await http.send(std::move(request)));
    if (response.status / 100 != 2) co_return Json();
    QV_CO_TRY(const Bytes body, co_await response.body.read_all());
    co_return parse_json(ByteView(body).text());
}

Task<std::optional<CastDeviceInfo>> probe_unicast_address(net::HttpClient http, IpAddress address) {
    const Endpoint endpoint{address, castv2_port};
    const bool listens = co_await accepts_connections(endpoint);
    if (!listens) co_return std::nullopt;

    const auto answer = co_await fetch_setup_info(std::move(http), address);
    const Json setup = answer.value_or(Json());
    const std::string ip = address.text();
    std::string_view name = trim(member_text(setup, "name"));
    if (name.empty()) {
        const auto probed = co_await probe_cast_receiver(endpoint);
        if (!probed) co_return std::nullopt;
        name = ip;
    } else {
        home::register_private_term(name);
    }
    const std::string_view udn = trim(member_text(setup, "ssdp_udn"));
    CastDeviceInfo device{.name = std::string(name), .ip = ip, .port = castv2_port};
    device.id = fmt::format("unicast:{}", udn.empty() ? ip : udn);
    co_return device;
}

std::vector<CastDeviceInfo> list_of(const UnicastDevices& devices) {
    std::vector<CastDeviceInfo> list;
    for (const auto& [id, device] : devices) list.push_back(device.info);
    return list;
}

}  // namespace

Task<Result<>> discover_cast_receivers(std::vector<IpAddress> hints, ReceiverListHandler on_change) {
    QV_CO_TRY(const auto http,
              (net::HttpClient::create({.total_timeout = setup_timeout, .max_redirects = 0})));
    UnicastDevices devices;
    for (std::uint64_t sweep = 0;; ++sweep) {
        const auto addresses = usable_lan_interfaces(hints, local_networks());
        if (platform::debug_log_enabled())
            platform::log_line("[cast] unicast sweep of {} addresses", addresses.size());

        net::TaskSet<std::optional<CastDeviceInfo>> probes;
        for (auto next = addresses.begin(); next != addresses.end() || !probes.empty();) {
            while (next != addresses.end() && probes.size() < max_probes)
                probes.add(probe_unicast_address(http, *next++));
            const auto found = co_await probes.wait_next();
            if (!found) continue;
            if (platform::debug_log_enabled() && !devices.contains(found->id)) {
                platform::log_line("[cast] unicast: {} at {}", found->name, found->ip);
            }
            devices[found->id] = {*found, sweep};
            on_change(list_of(devices));
        }
        std::erase_if(devices,
                      [&](const auto& entry) { return sweep - entry.second.last_seen >= max_misses; });
        on_change(list_of(devices));
        co_await net::sleep_for(sweep_pause);
    }
}

}  // namespace qv::cast
