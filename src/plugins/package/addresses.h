// The hosts that a manifest names, and the origins that a viewer grants. All of this is pure.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/url.h"

namespace qv::plugins {

// A plugin that runs from a developer's folder may also name "http://" and hosts that are not public.
enum class HostRules { published, developer };

struct HostPattern {
    std::string host;    // lower case, without "*."
    std::string scheme;  // "http" or "https"
    std::uint16_t port = 0;
    bool wildcard = false;  // admits the subdomains of `host`, and not the host itself

    bool operator==(const HostPattern&) const = default;
};

// Reads "example.org", "*.example.org:8443" or, for developers, "http://localhost:3000".
Result<HostPattern> parse_host_pattern(std::string_view entry, HostRules rules);

bool host_pattern_matches(const HostPattern& pattern, std::string_view scheme, std::string_view host,
                          std::uint16_t port);

// A URL pattern for the interface: "https://example.org/*", "http://[\:\:1]:8080/*".
std::string format_origin(std::string_view scheme, std::string_view host, std::uint16_t port);

// The origin of an http or https address, with the port always written: "https://example.org:443". Grants
// and pins are kept under this text.
Result<std::string> require_http_url(std::string_view address);

// The host of an http or https address that carries no user name.
Result<std::string> check_http_scheme(const Url& url);

// Url::parse, failing with "not an address: …".
Result<Url> parse_address(std::string_view address);

}  // namespace qv::plugins
