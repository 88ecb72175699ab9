#include "src/cast/discovery/fixed_receivers.h"

#include <algorithm>
#include <iterator>

#include "base/json_members.h"
#include "base/url.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "src/cast/castv2/payloads.h"

namespace qv::cast {

namespace {

bool is_loopback(const std::optional<IpAddress>& address) { return address && address->is_loopback(); }

bool is_local_url(std::string_view text) {
    const auto url = Url::parse(text);
    return url && url->scheme() == "http" && url->user().empty() && url->password().empty() &&
           is_loopback(url->address());
}

bool is_local_entry(const Json& entry) {
    for (const std::string_view key : {"control_url", "rendering_url", "location"}) {
        const Json& url = member(entry, key);
        if (!url.is_text() || (key == "location" && url.text().empty())) continue;
        if (!is_local_url(url.text())) return false;
    }
    return is_loopback(IpAddress::parse(member_text(entry, "ip")));
}

JsonArray local_entries(const Json& list) {
    JsonArray kept;
    if (list.is_array()) std::ranges::copy_if(list.array(), std::back_inserter(kept), is_local_entry);
    return kept;
}

}  // namespace

std::optional<FixedReceiverLists> publish_cast_devices() {
    const auto file = platform::environment_bytes("QVUI_CAST_DEVICES");
    if (!file) return std::nullopt;
    const Json lists = parse_payload(platform::read_file(*file).value_or(""));
    return FixedReceiverLists{local_entries(member(lists, "cast")), local_entries(member(lists, "dlna"))};
}

}  // namespace qv::cast
