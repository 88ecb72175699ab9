#include "src/plugins/package/locales.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_texts = 2000;
constexpr std::size_t max_text_characters = 2000;

bool is_language_tag(std::string_view tag) {
    const std::string_view language = tag.substr(0, tag.find('-'));
    const auto is_lower_case_letter = [](char c) { return c >= 'a' && c <= 'z'; };
    if (language.size() < 2 || language.size() > 3 || !std::ranges::all_of(language, is_lower_case_letter)) {
        return false;
    }
    if (language == tag) return !is_reserved_device_name(tag);
    const std::string_view region = tag.substr(language.size() + 1);
    return region.size() >= 2 && region.size() <= 4 && is_ascii_name(region, "");
}

// A locale file may also translate a text of the manifest by using that very text as the key.
std::optional<std::string> localized_text(const Texts& texts, const std::string& key,
                                          const std::string& original) {
    auto found = texts.find(key);
    if (found == texts.end()) found = texts.find(original);
    if (found == texts.end()) return std::nullopt;
    return found->second;
}

PluginLabels labels_in(const Manifest& manifest, const Texts& texts) {
    PluginLabels labels{.name = localized_text(texts, "manifest.name", manifest.name),
                        .description = localized_text(texts, "manifest.description", manifest.description)};
    for (const Section& section : manifest.sections) {
        if (auto title = localized_text(texts, "section." + section.id, section.title)) {
            labels.sections[section.id] = *std::move(title);
        }
    }
    for (const Ask& ask : manifest.permissions) {
        if (ask.reason && texts.contains(*ask.reason)) labels.reasons[*ask.reason] = texts.at(*ask.reason);
    }
    return labels;
}

}  // namespace

std::optional<std::string> locale_tag_from_path(std::string_view name) {
    constexpr std::string_view folder = "locales/";
    constexpr std::string_view extension = ".json";
    if (!name.starts_with(folder) || !name.ends_with(extension)) return std::nullopt;
    name.remove_prefix(folder.size());
    name.remove_suffix(extension.size());
    if (!is_language_tag(name)) return std::nullopt;
    return std::string(name);
}

Result<Texts> check_locale_file(std::string_view content, const std::string& name) {
    QV_TRY(Texts texts, with_context(read_json<Texts>(content), name));
    if (texts.size() > max_texts) return fail(fmt::format("{}: more than {} texts", name, max_texts));
    for (const auto& [key, text] : texts) {
        if (key.size() > max_text_key_bytes || count_characters(text) > max_text_characters) {
            return fail(fmt::format("{}: \"{}\" is too long", name, key));
        }
    }
    return texts;
}

Locales package_locales(const PackageFiles& files) {
    Locales locales;
    for (const auto& [name, content] : files) {
        const auto tag = locale_tag_from_path(name);
        if (!tag) continue;
        if (auto texts = check_locale_file(content, name)) locales[*tag] = *std::move(texts);
    }
    return locales;
}

std::map<std::string, PluginLabels> build_plugin_labels(const Manifest& manifest, const Locales& locales) {
    std::map<std::string, PluginLabels> labels;
    for (const auto& [tag, texts] : locales) labels[tag] = labels_in(manifest, texts);
    return labels;
}

}  // namespace qv::plugins
