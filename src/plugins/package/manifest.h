// "plugin.json": what a plugin is called, how it looks, and what it asks for.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"
#include "src/plugins/package/addresses.h"

namespace qv::plugins {

// The version of the plugin interface that this player speaks.
inline constexpr std::uint32_t plugin_api_version = 1;

enum class Permission {
    net,
    storage,
    storage_synced,
    secrets,
    player_open,
    playback,
    catalog_open,
    toast,
    image,
    browser,
};

constexpr auto json_names(Permission) {
    using enum Permission;
    return json_enum<Permission>({{"net", net},
                                  {"storage", storage},
                                  {"storage.synced", storage_synced},
                                  {"secrets", secrets},
                                  {"player.open", player_open},
                                  {"playback", playback},
                                  {"catalog.open", catalog_open},
                                  {"toast", toast},
                                  {"image", image},
                                  {"browser", browser}});
}

// For messages: the name in double quotes.
std::string quoted_name(Permission permission);

struct Ask {
    Permission name = Permission::net;
    bool optional = false;
    std::optional<std::string> reason;  // the key of a text in the locale files

    static constexpr JsonField json[] = {
        json_field<&Ask::name>("name"),
        json_field<&Ask::optional>("optional", json_may_miss),
        json_field<&Ask::reason>("reason"),
    };
};

struct Section {
    std::string id;
    std::string title;
    bool search = false;

    static constexpr JsonField json[] = {
        json_field<&Section::id>("id"),
        json_field<&Section::title>("title"),
        json_field<&Section::search>("search", json_may_miss),
    };
};

// The file spells "mediaHosts" and "userHosts", and needs the first four members. Unknown ones are ignored.
struct Manifest {
    std::string id;
    std::string name;
    std::string version;
    std::uint32_t api = 0;
    std::string author;
    std::string description;
    std::string glyph;
    std::string icon;                // a data: address; empty in place of a bad one
    std::string accent;              // lower case; likewise
    std::vector<std::string> hosts;  // as written; see parse_host_pattern
    std::vector<std::string> media_hosts;
    bool user_hosts = false;  // the viewer may grant further origins
    std::vector<Ask> permissions;
    std::vector<Section> sections;
    bool settings = false;
};

// Reads a manifest and holds it to every rule; the first that fails is the error. A later API passes here, so
// that such a plugin can still be shown.
Result<Manifest> validate_manifest(std::string_view text, HostRules rules);

// Fails for an API that this player does not speak.
Result<> check_plugin_api(std::uint32_t api);

}  // namespace qv::plugins
