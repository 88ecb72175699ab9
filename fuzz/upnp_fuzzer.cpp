// The input is what a device sends: an answer to a search, a description, or the answer to an action.
#include "fuzz/fuzz_target.h"
#include "src/dlna/renderer/media_types.h"
#include "src/dlna/renderer/metadata.h"
#include "src/dlna/upnp/description.h"
#include "src/dlna/upnp/soap.h"
#include "src/dlna/upnp/ssdp.h"

namespace qv::fuzz {

void run(std::string_view input) {
    if (const auto location = dlna::ssdp_location(input)) QV_ASSERT(!location->contains('\n'));

    // No description leads to another host.
    const Url location = Url::parse("http://192.168.1.2/d.xml").value();
    if (const auto devices = dlna::parse_description(input, location)) {
        for (const dlna::Device& device : *devices) {
            for (const dlna::Service& service : device.services) {
                QV_ASSERT(Url::parse(service.control_url).value().address() == location.address());
            }
        }
    }

    const dlna::SoapAnswer answer{.envelope = dlna::parse_xml(input).value_or(dlna::XmlElement())};
    for (const std::string& mime : dlna::sink_mimes(answer.value("Sink").value_or("")))
        QV_ASSERT(!mime.empty());
    QV_ASSERT(dlna::parse_upnp_time(answer.value("RelTime").value_or("")).value_or(0) >= 0);

    // No title breaks the metadata.
    QV_ASSERT(dlna::parse_xml(dlna::didl_lite({.title = std::string(input)})).has_value());
}

}  // namespace qv::fuzz
