#include "src/plugins/gate/film_cookies.h"

#include <fmt/core.h>

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>

#include "base/digest.h"
#include "base/text.h"
#include "src/plugins/disk/lookup.h"

namespace qv::plugins {
namespace {

using host::Cookie;

bool is_plain(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= 0x21 && c <= 0x7e && c != ';'; });
}

// FFmpeg reads a cookie back as a Set-Cookie line.
bool can_be_written(const Cookie& cookie) {
    return !cookie.name.empty() && !is_one_of(ascii_lower(cookie.name), "path", "domain", "expires") &&
           is_plain(cookie.name) && is_plain(cookie.value) && is_plain(cookie.path);
}

bool is_subdomain(std::string_view host, const std::string& domain) { return host.ends_with("." + domain); }

bool would_leak_to(const Cookie& cookie, const Url& url) {
    if (!url.host().ends_with(cookie.domain)) return false;
    if (cookie.secure && url.scheme() == "http") return true;
    return url.host() != cookie.domain && !is_subdomain(url.host(), cookie.domain);
}

bool would_leak_to(const Cookie& cookie, const HostPattern& media) {
    if (media.host == cookie.domain) return media.wildcard && cookie.host_only;
    if (media.host.ends_with(cookie.domain))
        return cookie.host_only || !is_subdomain(media.host, cookie.domain);
    return media.wildcard && is_subdomain(cookie.domain, media.host);
}

// The plugin may send such a host whatever it likes anyway.
bool is_also_net_host(const HostPattern& media, const PluginReach& reach) {
    return std::ranges::any_of(reach.hosts, [&](const HostPattern& net) {
        return net == media || (net.wildcard && net.scheme == media.scheme && net.port == media.port &&
                                is_subdomain(media.host, net.host));
    });
}

bool is_safe(const Cookie& cookie, const std::vector<Url>& urls, const PluginReach& reach) {
    return can_be_written(cookie) &&
           std::ranges::none_of(urls, [&](const Url& url) { return would_leak_to(cookie, url); }) &&
           std::ranges::none_of(reach.media_hosts, [&](const HostPattern& media) {
               return !is_also_net_host(media, reach) && would_leak_to(cookie, media);
           });
}

// FFmpeg compares with the bare host or with "host:port", depending on its version.
std::vector<std::string> host_texts(const std::string& domain, const Url& url) {
    std::vector<std::string> texts{domain.starts_with('[') ? domain.substr(1, domain.size() - 2) : domain};
    if (const auto port = url.port()) texts.push_back(fmt::format("{}:{}", domain, *port));
    return texts;
}

// Each line's `domain` is its host text.
Json answer_of(std::vector<Cookie> lines) {
    if (lines.empty()) return nullptr;
    std::ranges::stable_sort(lines, std::greater(), [](const Cookie& line) {
        return std::pair(line.domain.size(), line.path.size());
    });
    std::string file;
    std::set<std::string> values;
    for (const Cookie& line : lines) {
        file += fmt::format("{}\t{}\t{}\t{}\t0\t{}\t{}\n", line.domain, line.host_only ? "FALSE" : "TRUE",
                            line.path, line.secure ? "TRUE" : "FALSE", line.name, line.value);
        values.insert(line.name + "=" + line.value);
    }
    return JsonObject{{"file", "hex://" + hex(file)}, {"values", JsonArray(values.begin(), values.end())}};
}

}  // namespace

Result<Json> film_cookies(Gate& gate, const std::string& plugin, const std::string& address,
                          const std::vector<std::string>& others) {
    QV_TRY(check_plugin_may_reach(gate.folders, plugin, address));
    QV_TRY(const PluginReach reach, require_net_or_media_hosts(gate.folders, plugin));
    std::vector<Url> urls;
    QV_TRY(Url film, parse_address(address));
    urls.push_back(std::move(film));
    for (const std::string& other : others) {
        if (auto url = Url::parse(other); url && check_plugin_url(reach, *url))
            urls.push_back(*std::move(url));
    }

    QV_TRY(const Record record, find_plugin_record(gate.folders, plugin));
    QV_TRY(auto cookies, gate.partitions->all_cookies({plugin, record.vault}));
    std::erase_if(cookies, [&](const Cookie& cookie) { return !is_safe(cookie, urls, reach); });

    std::vector<Cookie> lines;
    std::set<std::tuple<std::string, std::string_view, std::string_view>> kept;  // host text, path, name
    for (const Url& url : urls) {
        for (const Cookie& cookie : cookies) {
            if (!cookie.is_sent_to(url)) continue;
            for (const std::string& text : host_texts(cookie.domain, url)) {
                if (kept.emplace(text, cookie.path, cookie.name).second)
                    lines.emplace_back(cookie).domain = text;
            }
        }
    }
    return answer_of(std::move(lines));
}

}  // namespace qv::plugins
