#include "src/dlna/renderer/discovery.h"

#include <algorithm>

#include "platform/log.h"
#include "src/cast/discovery/fixed_receivers.h"
#include "src/cast/discovery/local_networks.h"
#include "src/dlna/renderer/renderer.h"
#include "src/dlna/upnp/ssdp.h"
#include "src/home/logs/private_terms.h"

namespace qv::dlna {

using net::Task;

namespace {

using Renderers = std::vector<DlnaDeviceInfo>;
using SharedRenderers = std::shared_ptr<platform::Locked<Renderers>>;

constexpr std::string_view renderer_type = "urn:schemas-upnp-org:device:MediaRenderer:1";
constexpr std::chrono::seconds round_interval{5};

// Nothing for another kind of device.
Task<std::optional<DlnaDeviceInfo>> describe_renderer(DeviceClient client, SsdpAnswer answer, Device device) {
    const auto renderer = Renderer::of(client, device);
    if (!renderer) co_return std::nullopt;
    home::register_private_term(device.name);
    const auto mimes = co_await fetch_mimes(client, device);
    const std::string ip = answer.from.text();
    co_return DlnaDeviceInfo{.id = device.udn.empty() ? answer.location : device.udn,
                             .name = device.name.empty() ? ip : device.name,
                             .model = device.model,
                             .ip = ip,
                             .location = answer.location,
                             .control_url = renderer->control_url(),
                             .rendering_url = renderer->rendering_url(),
                             .mimes = mimes.value_or(std::vector<std::string>())};
}

Task<Renderers> renderers_behind(DeviceClient client, SsdpAnswer answer) {
    Renderers renderers;
    const auto devices = co_await fetch_description(client, answer.location, answer.from);
    if (!devices) {
        platform::log_debug("dlna", "no description from {}: {}", answer.from.text(),
                            devices.error().message());
        co_return renderers;
    }
    net::TaskSet<std::optional<DlnaDeviceInfo>> described;
    for (const Device& device : *devices) described.add(describe_renderer(client, answer, device));
    while (auto renderer = co_await described.next()) {
        if (*renderer) renderers.push_back(**std::move(renderer));
    }
    co_return renderers;
}

Task<Renderers> discover_dlna_renderers(DeviceClient client, std::vector<IpAddress> hints) {
    net::TaskSet<Renderers> described;
    SsdpSearch search(renderer_type, cast::usable_lan_interfaces(hints, cast::local_networks()));
    while (const auto answer = co_await search.next()) described.add(renderers_behind(client, *answer));

    Renderers renderers;
    while (auto found = co_await described.next()) {
        for (DlnaDeviceInfo& renderer : *found) {
            const bool is_new =
                std::ranges::find(renderers, renderer.id, &DlnaDeviceInfo::id) == renderers.end();
            if (is_new) renderers.push_back(std::move(renderer));
        }
    }
    co_return renderers;
}

Task<> run_dlna_discovery(DeviceClient client, std::vector<IpAddress> hints, SharedRenderers list) {
    for (bool last_was_empty = false;;) {
        Renderers found = co_await discover_dlna_renderers(client, hints);
        const bool is_empty = found.empty();
        if (!is_empty || last_was_empty) list->set(std::move(found));
        last_was_empty = is_empty;
        co_await net::sleep_for(round_interval);
    }
}

}  // namespace

struct DlnaDiscovery::Running {
    SharedRenderers list;
    net::AbortOnDrop task;
};

void DlnaDiscovery::start(const DeviceClient& client, std::span<const std::string> hints) {
    if (cast::publish_cast_devices() || running_.get()) return;
    const auto list = std::make_shared<platform::Locked<Renderers>>();
    net::AbortOnDrop task(net::spawn(run_dlna_discovery(client, cast::parse_receiver_hints(hints), list)));
    running_.set(std::make_shared<Running>(Running{list, std::move(task)}));
}

Renderers DlnaDiscovery::devices() const {
    if (auto fixed = cast::publish_cast_devices()) {
        return from_json<Renderers>(Json(std::move(fixed->dlna))).value_or(Renderers());
    }
    const auto running = running_.get();
    return running ? running->list->get() : Renderers();
}

}  // namespace qv::dlna
