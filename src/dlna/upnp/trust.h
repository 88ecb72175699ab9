// Where a device may send the player. Anybody in the network can claim to be one, so its addresses must stay
// inside the local network, and on the host that named them.
#pragma once

#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "base/url.h"
#include "net/task.h"

namespace qv::dlna {

// The private ranges of RFC 1918 and RFC 4193; not the link-local ones.
bool is_local_network_address(const IpAddress& address, bool allow_loopback);

// All addresses of the URL's host. One outside the local network refuses the whole name.
net::Task<Result<std::vector<IpAddress>>> local_network_resolver(Url url, bool allow_loopback);

// Plain http, without user name or password.
Result<Url> parse_device_url(std::string_view text);

// An address that the device at `base` names, which must be on the same host, at any port.
Result<Url> join_device_url(const Url& base, std::string_view reference);

// Where a redirect leads, if it may be followed after so many earlier ones.
Result<Url> dlna_redirect_policy(const Url& from, std::string_view location, int followed);

}  // namespace qv::dlna
