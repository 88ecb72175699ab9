#include "src/dlna/upnp/description.h"

#include <algorithm>

#include "base/text.h"
#include "src/dlna/upnp/trust.h"
#include "src/dlna/upnp/xml.h"

namespace qv::dlna {

namespace {

constexpr std::size_t max_devices = 16;
constexpr std::size_t max_services = 32;
constexpr std::size_t max_name_characters = 256;

std::optional<std::string> address_in(const XmlElement& element, const Url& base) {
    if (element.text.empty()) return std::nullopt;
    const auto url = join_device_url(base, element.text);
    if (!url) return std::nullopt;
    return url->text();
}

std::string name_in(const XmlElement& element) {
    return std::string(first_characters(element.text, max_name_characters));
}

void collect_devices(const XmlElement& element, const Url& base, std::vector<Device>& devices) {
    if (element.name != "device" || devices.size() == max_devices) return;
    Device device{name_in(element.child("UDN")), name_in(element.child("friendlyName")),
                  name_in(element.child("modelName"))};
    for (const XmlElement& service : element.child("serviceList").children) {
        if (device.services.size() == max_services) break;
        if (auto control_url = address_in(service.child("controlURL"), base)) {
            device.services.push_back({name_in(service.child("serviceType")), *std::move(control_url),
                                       address_in(service.child("SCPDURL"), base)});
        }
    }
    devices.push_back(std::move(device));
    for (const XmlElement& embedded : element.child("deviceList").children) {
        collect_devices(embedded, base, devices);
    }
}

}  // namespace

std::string_view Service::name() const {
    const std::string_view unversioned = std::string_view(type).substr(0, type.rfind(':'));
    return unversioned.substr(unversioned.rfind(':') + 1);
}

const Service* Device::service(std::string_view wanted) const {
    const auto found = std::ranges::find(services, wanted, &Service::name);
    return found == services.end() ? nullptr : &*found;
}

Result<std::vector<Device>> parse_description(std::string_view document, const Url& location) {
    QV_TRY(const XmlElement root, parse_xml(document));
    QV_TRY(const Url base, with_context(join_device_url(location, root.child("URLBase").text), "URLBase"));
    std::vector<Device> devices;
    collect_devices(root.child("device"), base, devices);
    if (devices.empty()) return fail("not a device description", ErrorKind::invalid_input);
    return devices;
}

net::Task<Result<std::vector<Device>>> fetch_description(DeviceClient client, std::string location,
                                                         IpAddress device) {
    QV_CO_TRY(const DeviceDocument document, co_await client.fetch_document(location, device));
    co_return parse_description(document.text, document.url);
}

}  // namespace qv::dlna
