#include "src/plugins/gate/origin_grants.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/digest.h"
#include "base/text.h"
#include "net/resolve.h"
#include "src/plugins/disk/lookup.h"

namespace qv::plugins {
namespace {

using Texts = std::vector<std::string>;

constexpr std::size_t max_origins = 8;
constexpr std::size_t max_addresses = 4;

bool contains(const Texts& texts, const std::string& text) { return std::ranges::count(texts, text) > 0; }

Result<Texts> granted_address_origins(const Url& origin, const Texts& addresses) {
    Texts origins;
    for (const std::string& text : addresses) {
        std::string_view digits = trim(text);
        while (digits.starts_with('[')) digits.remove_prefix(1);
        while (digits.ends_with(']')) digits.remove_suffix(1);
        const auto address = IpAddress::parse(digits);
        if (!address) return fail(text + " is not an address in digits");
        if (is_public_address(*address)) return fail(text + " is a public address");
        const Endpoint endpoint{address->unmapped(), origin.port_or_default().value_or(0)};
        QV_TRY(origins.emplace_back(),
               require_http_url(fmt::format("{}://{}", origin.scheme(), endpoint.text())));
    }
    return origins;
}

void prune_plugin_pins(Record& record) {
    std::erase_if(record.pins, [&](const auto& pin) {
        return !contains(record.origins, pin.first) &&
               std::ranges::none_of(record.addresses,
                                    [&](const auto& entry) { return contains(entry.second, pin.first); });
    });
}

Result<> add_origin(Record& record, const std::string& origin, const Texts& address_origins) {
    if (!record.user_hosts) return fail("this plugin did not ask for addresses of the viewer's");
    if (!contains(record.origins, origin)) {
        if (record.origins.size() >= max_origins) {
            return fail(fmt::format("no more than {} addresses for a plugin", max_origins));
        }
        record.origins.push_back(origin);
    }
    if (address_origins.empty()) return {};
    Texts& kept = record.addresses[origin];
    for (const std::string& added : address_origins) {
        std::erase(kept, added);
        kept.push_back(added);
    }
    while (kept.size() > max_addresses) kept.erase(kept.begin());
    prune_plugin_pins(record);
    return {};
}

}  // namespace

Result<Texts> grant_origin(const PluginFolders& folders, const std::string& id, const std::string& address,
                           const Texts& addresses) {
    QV_TRY(const std::string origin, require_http_url(address));
    QV_TRY(const Url url, Url::parse(origin));
    if (url.address() && !addresses.empty()) return fail("an address in digits leads to no other");
    QV_TRY(const Texts address_origins, granted_address_origins(url, addresses));
    Texts origins;
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(find_plugin_on(state.plugins, id, Permission::net));
        Record& record = state.plugins.at(id);
        QV_TRY(add_origin(record, origin, address_origins));
        origins = record.origins;
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return origins;
}

Result<Texts> revoke_origin(const PluginFolders& folders, const std::string& id, const std::string& origin) {
    Texts origins;
    const auto change = [&](State& state) -> Result<> {
        if (!state.plugins.contains(id)) return fail("no such plugin");
        Record& record = state.plugins.at(id);
        std::erase(record.origins, origin);
        record.addresses.erase(origin);
        prune_plugin_pins(record);
        origins = record.origins;
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return origins;
}

Result<> pin_origin(const PluginFolders& folders, const std::string& id, const std::string& address,
                    const std::string& fingerprint) {
    QV_TRY(const std::string origin, require_http_url(address));
    std::string digits = ascii_lower(trim(fingerprint));
    std::erase(digits, ':');
    if (!parse_hex<32>(digits)) return fail("a certificate's fingerprint is 64 hex digits (SHA-256)");
    if (!origin.starts_with("https://")) return fail("a certificate is accepted for an https address only");
    return change_plugins_state(folders, [&](State& state) -> Result<> {
        QV_TRY(const Record record, find_plugin_on(state.plugins, id, Permission::net));
        if (!contains(plugin_reach(record).origins, origin)) {
            return fail("a certificate is accepted only for an address the viewer granted");
        }
        state.plugins.at(id).pins[origin] = Texts{digits};
        return {};
    });
}

net::Task<Result<Texts>> resolve_private_addresses(std::string address) {
    QV_CO_TRY(const std::string origin, require_http_url(address));
    QV_CO_TRY(const Url url, Url::parse(origin));
    Texts found;
    if (url.address()) co_return found;
    const std::string host(url.host());
    const auto endpoints = co_await net::resolve(host, url.port_or_default().value_or(0));
    if (!endpoints) co_return fail(host + " was not found");
    for (const Endpoint& endpoint : *endpoints) {
        const std::string text = endpoint.address.unmapped().text();
        if (is_public_address(endpoint.address) || contains(found, text)) continue;
        if (found.size() < max_addresses) found.push_back(text);
    }
    co_return found;
}

}  // namespace qv::plugins
