#include "src/cast/discovery/cast_discovery.h"

#include <algorithm>

#include "base/text.h"
#include "net/named_task.h"
#include "src/cast/discovery/fixed_receivers.h"
#include "src/cast/discovery/local_networks.h"
#include "src/cast/discovery/unicast_sweep.h"

namespace qv::cast {

namespace {

using DeviceList = platform::Locked<std::vector<CastDeviceInfo>>;

ReceiverListHandler writer_of(std::shared_ptr<DeviceList> list) {
    return
        [list = std::move(list)](std::vector<CastDeviceInfo> receivers) { list->set(std::move(receivers)); };
}

}  // namespace

struct CastDiscovery::Running {
    std::shared_ptr<DeviceList> mdns_devices = std::make_shared<DeviceList>();
    std::shared_ptr<DeviceList> unicast_devices = std::make_shared<DeviceList>();
    net::CancelToken token;
    net::CancelGuard guard{token};
};

Result<> CastDiscovery::start(std::span<const std::string> hints) {
    if (publish_cast_devices() || running_.get()) return {};
    QV_TRY(auto socket, with_context(open_mdns_socket(), "mdns"));
    const auto running = std::make_shared<Running>();
    net::spawn_named("cast", "mdns_browse", running->token,
                     run_mdns_browse(std::move(socket), writer_of(running->mdns_devices)));
    net::spawn_named(
        "cast", "unicast_sweep", running->token,
        discover_cast_receivers(parse_receiver_hints(hints), writer_of(running->unicast_devices)));
    running_.set(running);
    return {};
}

std::vector<CastDeviceInfo> CastDiscovery::devices() const {
    using List = std::vector<CastDeviceInfo>;
    if (auto fixed = publish_cast_devices())
        return from_json<List>(Json(std::move(fixed->cast))).value_or(List());
    const auto running = running_.get();
    if (!running) return {};

    List devices = running->mdns_devices->get();
    for (CastDeviceInfo& swept : running->unicast_devices->get()) {
        const bool is_listed = std::ranges::any_of(devices, [&](const CastDeviceInfo& listed) {
            return listed.ip == swept.ip || equals_ignoring_ascii_case(listed.id, swept.id);
        });
        if (!is_listed) devices.push_back(std::move(swept));
    }
    std::ranges::stable_sort(devices, {}, &CastDeviceInfo::name);
    return devices;
}

}  // namespace qv::cast
