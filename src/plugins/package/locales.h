// A plugin's texts in each language: the files "locales/<tag>.json" of its package. All of this is pure.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "src/plugins/package/manifest.h"

namespace qv::plugins {

using PackageFiles = std::map<std::string, std::string>;  // contents by name
using Texts = std::map<std::string, std::string>;         // by key
using Locales = std::map<std::string, Texts>;             // by language tag

// What the manifest says, in one language. Whatever has no translation is left out.
struct PluginLabels {
    std::optional<std::string> name;
    std::optional<std::string> description;
    Texts sections;  // titles by section id
    Texts reasons;

    static constexpr JsonField json[] = {
        json_field<&PluginLabels::name>("name"),
        json_field<&PluginLabels::description>("description"),
        json_field<&PluginLabels::sections>("sections"),
        json_field<&PluginLabels::reasons>("reasons"),
    };
};

// "pt-BR" for "locales/pt-BR.json"; nothing for a name that is no locale file.
std::optional<std::string> locale_tag_from_path(std::string_view name);

// The error begins with the file's name.
Result<Texts> check_locale_file(std::string_view content, const std::string& name);

Locales package_locales(const PackageFiles& files);

// One entry for each language.
std::map<std::string, PluginLabels> build_plugin_labels(const Manifest& manifest, const Locales& locales);

}  // namespace qv::plugins
