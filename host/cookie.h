// One HTTP cookie: reading Set-Cookie, and which requests carry it (RFC 6265).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/url.h"

namespace qv::host {

// Times are milliseconds since 1970.
struct Cookie {
    std::string name;
    std::string value;
    std::string domain;  // in lower case, without a leading dot
    bool host_only = true;
    std::string path;
    bool secure = false;
    std::optional<std::int64_t> expires;  // nothing: it ends with the session
    std::int64_t created = 0;

    bool has_expired(std::int64_t now) const { return expires && *expires <= now; }
    bool replaces(const Cookie& other) const {
        return name == other.name && domain == other.domain && path == other.path;
    }
    bool is_sent_to(const Url& url) const;
    bool operator==(const Cookie&) const = default;
};

// The cookie that a response from `url` sets. Nothing for one that is malformed or over 4 KiB, or whose
// Domain has no dot or does not cover the host.
std::optional<Cookie> parse_set_cookie(std::string_view header, const Url& url, std::int64_t now);

}  // namespace qv::host
