// Which addresses a plugin may ask for. This judges scheme, host and port alone: whoever connects must also
// judge the IP address that a name leads to. All of this is pure.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/url.h"
#include "src/plugins/disk/state.h"
#include "src/plugins/package/addresses.h"

namespace qv::plugins {

// Without the permission "net", all but `media_hosts` is empty.
struct PluginReach {
    std::vector<HostPattern> hosts;
    std::vector<HostPattern> media_hosts;  // for films and pictures, not for the plugin's own requests
    std::vector<std::string> origins;      // each granted origin, followed by its `addresses`
    ListsByOrigin addresses;               // the private addresses granted with an origin, as origins
    ListsByOrigin pins;
};

PluginReach plugin_reach(const Record& record);

struct Admission {
    std::string origin;                  // of the address, as require_http_url writes it
    std::optional<HostPattern> pattern;  // for a host or a media host
};

// The refusal names host and port, never a path or a query.
Result<Admission> check_plugin_url(const PluginReach& reach, const Url& url);

// The hosts and then the origins, as URL patterns for the interface.
std::vector<std::string> fetch_pattern_texts(const PluginReach& reach);

}  // namespace qv::plugins
