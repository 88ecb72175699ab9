#include "src/plugins/disk/reach.h"

#include <fmt/core.h>

#include <algorithm>

namespace qv::plugins {
namespace {

std::vector<HostPattern> parse_patterns(const std::vector<std::string>& entries, HostRules rules) {
    std::vector<HostPattern> patterns;
    for (const std::string& entry : entries) {
        if (auto pattern = parse_host_pattern(entry, rules)) patterns.push_back(*std::move(pattern));
    }
    return patterns;
}

}  // namespace

PluginReach plugin_reach(const Record& record) {
    const HostRules rules = record.developer_folder() ? HostRules::developer : HostRules::published;
    PluginReach reach{.media_hosts = parse_patterns(record.media_hosts, rules)};
    if (!record.holds(Permission::net)) return reach;

    reach.hosts = parse_patterns(record.hosts, rules);
    for (const std::string& origin : record.origins) {
        reach.origins.push_back(origin);
        const auto granted = record.addresses.find(origin);
        if (granted == record.addresses.end()) continue;
        reach.addresses.insert(*granted);
        reach.origins.insert(reach.origins.end(), granted->second.begin(), granted->second.end());
    }
    reach.pins = record.pins;
    return reach;
}

Result<Admission> check_plugin_url(const PluginReach& reach, const Url& url) {
    QV_TRY(const std::string host, check_http_scheme(url));
    QV_TRY(const std::string origin, require_http_url(url.text()));
    if (std::ranges::count(reach.origins, origin) > 0) return Admission{origin};

    const std::uint16_t port = url.port_or_default().value_or(0);
    for (const auto* patterns : {&reach.hosts, &reach.media_hosts}) {
        for (const HostPattern& pattern : *patterns)
            if (host_pattern_matches(pattern, url.scheme(), host, port)) return Admission{origin, pattern};
    }
    return fail(fmt::format("{}:{} is not an address this plugin may reach", host, port),
                ErrorKind::access_denied);
}

std::vector<std::string> fetch_pattern_texts(const PluginReach& reach) {
    std::vector<std::string> texts;
    for (const HostPattern& pattern : reach.hosts) {
        texts.push_back(
            format_origin(pattern.scheme, (pattern.wildcard ? "*." : "") + pattern.host, pattern.port));
    }
    for (const std::string& origin : reach.origins) {
        const auto url = Url::parse(origin);
        const auto port = url ? url->port_or_default() : std::nullopt;
        if (port && !url->host().empty()) texts.push_back(format_origin(url->scheme(), url->host(), *port));
    }
    return texts;
}

}  // namespace qv::plugins
