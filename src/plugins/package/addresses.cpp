#include "src/plugins/package/addresses.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_host_bytes = 253;
constexpr std::size_t max_label_bytes = 63;

std::uint16_t default_port(std::string_view scheme) { return scheme == "http" ? 80 : 443; }

bool is_host_name(std::string_view host) {
    if (host.size() > max_host_bytes) return false;
    do {
        const std::string_view label = host.substr(0, host.find('.'));
        if (label.empty() || label.size() > max_label_bytes || !is_lower_case_name(label, "-") ||
            label.starts_with('-') || label.ends_with('-')) {
            return false;
        }
        host.remove_prefix(label.size());
    } while (take_prefix(host, "."));
    return true;
}

bool is_public_name(std::string_view host) {
    const std::size_t dot = host.rfind('.');
    if (dot == std::string_view::npos) return false;
    const std::string_view top = host.substr(dot + 1);
    return top.size() >= 2 && std::ranges::all_of(top, is_ascii_letter) &&
           !is_one_of(top, "lan", "home", "arpa", "test", "local", "invalid", "example", "internal",
                      "localhost");
}

}  // namespace

Result<HostPattern> parse_host_pattern(std::string_view entry, HostRules rules) {
    const auto refuse = [&] { return fail(fmt::format("host \"{}\" is not a public host name", entry)); };
    const std::string text = ascii_lower(trim(entry));
    std::string_view rest = text;

    HostPattern pattern;
    pattern.scheme = rules == HostRules::developer && take_prefix(rest, "http://") ? "http" : "https";
    pattern.port = default_port(pattern.scheme);
    pattern.wildcard = take_prefix(rest, "*.");
    if (const std::size_t colon = rest.rfind(':'); colon != std::string_view::npos) {
        const std::string_view digits = rest.substr(colon + 1);
        pattern.port = parse_number<std::uint16_t>(digits).value_or(0);
        if (pattern.port == 0 || digits.starts_with('+')) return refuse();
        rest = rest.substr(0, colon);
    }
    if (!is_host_name(rest) || (rules == HostRules::published && !is_public_name(rest))) return refuse();
    pattern.host = rest;
    return pattern;
}

bool host_pattern_matches(const HostPattern& pattern, std::string_view scheme, std::string_view host,
                          std::uint16_t port) {
    if (scheme != pattern.scheme || port != pattern.port) return false;
    if (!pattern.wildcard) return equals_ignoring_ascii_case(host, pattern.host);
    return host.size() > pattern.host.size() + 1 && ends_with_ignoring_ascii_case(host, "." + pattern.host);
}

std::string format_origin(std::string_view scheme, std::string_view host, std::uint16_t port) {
    std::string text = fmt::format("{}://", scheme);
    for (const char c : host) {
        if (c == ':') text += '\\';
        text += c;
    }
    if (port != default_port(scheme)) text += fmt::format(":{}", port);
    return text + "/*";
}

Result<std::string> require_http_url(std::string_view address) {
    QV_TRY(const Url url, parse_address(trim(address)));
    if (!is_one_of(url.scheme(), "http", "https")) return fail("only http and https addresses");
    QV_TRY(const std::string host, check_http_scheme(url));
    return fmt::format("{}://{}:{}", url.scheme(), host, url.port().value_or(default_port(url.scheme())));
}

Result<std::string> check_http_scheme(const Url& url) {
    if (!is_one_of(url.scheme(), "http", "https")) {
        return fail(fmt::format("only http and https addresses, not {}:", url.scheme()));
    }
    if (!url.user().empty() || !url.password().empty()) return fail("an address with a user name in it");
    return std::string(url.host());  // these schemes never parse without one
}

Result<Url> parse_address(std::string_view address) {
    return with_context(Url::parse(address), "not an address");
}

}  // namespace qv::plugins
