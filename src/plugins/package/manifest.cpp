#include "src/plugins/package/manifest.h"

#include <fmt/core.h>

#include <set>

#include "base/digest.h"
#include "base/semantic_version.h"
#include "base/text.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_name_characters = 60;
constexpr std::size_t max_author_characters = 80;
constexpr std::size_t max_description_characters = 300;
constexpr std::size_t max_title_characters = 40;
constexpr std::size_t max_section_id_bytes = 32;
constexpr std::size_t max_hosts = 16;
constexpr std::size_t max_sections = 4;

struct Api {
    std::uint32_t api = plugin_api_version;

    static constexpr JsonField json[] = {json_field<&Api::api>("api", json_may_miss)};
};

bool is_icon_address(std::string_view address) {
    constexpr std::string_view prefix = "data:image/png;base64,";
    if (!address.starts_with(prefix)) return false;
    const auto png = parse_base64(address.substr(prefix.size()));
    return png && check_icon_png(*png);
}

// A bad icon or accent, of whatever type, does not fail the manifest.
bool read_icon(JsonReader&, const Json& from, void* manifest) {
    if (from.is_text() && is_icon_address(from.text())) static_cast<Manifest*>(manifest)->icon = from.text();
    return true;
}

bool read_accent(JsonReader&, const Json& from, void* manifest) {
    if (from.is_text() && is_valid_accent(from.text())) {
        static_cast<Manifest*>(manifest)->accent = ascii_lower(from.text());
    }
    return true;
}

constexpr JsonField manifest_fields[] = {
    json_field<&Manifest::id>("id"),
    json_field<&Manifest::name>("name"),
    json_field<&Manifest::version>("version"),
    json_field<&Manifest::api>("api"),
    json_field<&Manifest::author>("author", json_may_miss),
    json_field<&Manifest::description>("description", json_may_miss),
    json_field<&Manifest::glyph>("glyph", json_may_miss),
    {.name = "icon", .rule = json_may_miss, .read = read_icon},
    {.name = "accent", .rule = json_may_miss, .read = read_accent},
    json_field<&Manifest::hosts>("hosts", json_may_miss),
    json_field<&Manifest::media_hosts>("mediaHosts", json_may_miss),
    json_field<&Manifest::user_hosts>("userHosts", json_may_miss),
    json_field<&Manifest::permissions>("permissions", json_may_miss),
    json_field<&Manifest::sections>("sections", json_may_miss),
    json_field<&Manifest::settings>("settings", json_may_miss),
};

Result<Manifest> read_manifest(std::string_view text) {
    QV_TRY(const Json value, parse_json(text));
    JsonReader reader(JsonReader::Source::kept);
    Manifest manifest;
    if (!read_json_record(reader, value, &manifest, {"Manifest", manifest_fields, false})) {
        return fail(reader.error_in(text));
    }
    return manifest;
}

Result<> check_identity(const Manifest& manifest) {
    if (!is_valid_plugin_id(manifest.id)) {
        return fail("the plugin's id must be 3 to 64 lower-case letters, digits, dots and hyphens");
    }
    QV_TRY(check_text_field(manifest.name, "the name", max_name_characters, Presence::required));
    QV_TRY(with_context(SemanticVersion::parse(manifest.version),
                        fmt::format("the version \"{}\"", manifest.version)));
    if (manifest.api == 0) return fail("the API version must be 1 or more");
    QV_TRY(check_text_field(manifest.author, "the author", max_author_characters, Presence::optional));
    QV_TRY(check_text_field(manifest.description, "the description", max_description_characters,
                            Presence::optional));
    if (!manifest.glyph.empty() && !is_valid_glyph_path(manifest.glyph)) {
        return fail("the glyph must be the path data of a line drawing in a 24 by 24 box");
    }
    return {};
}

Result<> check_hosts(const Manifest& manifest, HostRules rules) {
    if (manifest.hosts.size() > max_hosts) return fail(fmt::format("more than {} hosts", max_hosts));
    if (manifest.media_hosts.size() > max_hosts) {
        return fail(fmt::format("more than {} media hosts", max_hosts));
    }
    for (const std::string& entry : manifest.hosts) QV_TRY(parse_host_pattern(entry, rules));
    for (const std::string& entry : manifest.media_hosts) QV_TRY(parse_host_pattern(entry, rules));
    return {};
}

Result<> check_permissions(const Manifest& manifest) {
    std::set<Permission> asked;
    for (const Ask& ask : manifest.permissions) {
        const std::string name = quoted_name(ask.name);
        if (!asked.insert(ask.name).second)
            return fail(fmt::format("the permission {} is listed twice", name));
        if (ask.reason && !is_valid_text_key(*ask.reason)) {
            return fail(fmt::format("the reason of {} must be the key of a text", name));
        }
        if (ask.optional && ask.name == Permission::image) {
            return fail(fmt::format("the permission {} cannot be optional", name));
        }
    }
    if (asked.contains(Permission::net) != (!manifest.hosts.empty() || manifest.user_hosts)) {
        return fail(R"(the permission "net" goes with "hosts" or "userHosts", and they with it)");
    }
    if (!manifest.media_hosts.empty() && !asked.contains(Permission::player_open) &&
        manifest.sections.empty() && !manifest.settings) {
        return fail(R"("mediaHosts" goes with the permission "player.open", a section or "settings")");
    }
    return {};
}

Result<> check_sections(const std::vector<Section>& sections) {
    if (sections.size() > max_sections) return fail(fmt::format("more than {} sections", max_sections));
    std::set<std::string_view> ids;
    for (const Section& section : sections) {
        if (section.id.empty() || section.id.size() > max_section_id_bytes ||
            !is_lower_case_name(section.id, "-")) {
            return fail(
                fmt::format("section {}: the id must be 1 to {} lower-case letters, digits and hyphens",
                            ids.size() + 1, max_section_id_bytes));
        }
        if (!ids.insert(section.id).second) {
            return fail(fmt::format("section \"{}\" is listed twice", section.id));
        }
        QV_TRY(
            check_text_field(section.title, "a section's title", max_title_characters, Presence::required));
    }
    return {};
}

}  // namespace

std::string quoted_name(Permission permission) { return write_json(to_json(permission)); }

Result<Manifest> validate_manifest(std::string_view text, HostRules rules) {
    auto manifest = read_manifest(text);
    if (!manifest) {
        // A manifest of a later API may have another shape: say that, and not which field differs.
        QV_TRY(check_plugin_api(read_json<Api>(text).value_or(Api()).api));
        return fail(manifest.error().with_context("plugin.json"));
    }
    QV_TRY(check_identity(*manifest));
    QV_TRY(check_hosts(*manifest, rules));
    QV_TRY(check_permissions(*manifest));
    QV_TRY(check_sections(manifest->sections));
    return manifest;
}

Result<> check_plugin_api(std::uint32_t api) {
    if (api <= plugin_api_version) return {};
    return fail(
        fmt::format("the plugin is written for API {}, this player speaks {}", api, plugin_api_version));
}

}  // namespace qv::plugins
