#include "src/plugins/package/package.h"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <set>

#include "base/digest.h"
#include "base/text.h"
#include "platform/files.h"
#include "src/media/cache/little_endian.h"
#include "src/plugins/package/value_rules.h"
#include "src/plugins/package/zip.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_entries = 512;
constexpr std::size_t max_languages = 32;
constexpr std::size_t max_manifest_bytes = 64 * 1024;
constexpr std::size_t max_script_bytes = 4 * 1024 * 1024;
constexpr std::size_t max_locale_bytes = 256 * 1024;
constexpr std::string_view manifest_name = "plugin.json";

// --- What both forms share ------------------------------------------------------------------------

using Content = std::optional<std::string>;  // nothing: there is no such file
using ReadFile = std::function<Result<Content>(const std::string& name, std::size_t max_bytes)>;
using Tags = std::set<std::string>;

std::unexpected<Error> missing(std::string_view name) {
    return fail(fmt::format("no {} in the package", name));
}
std::unexpected<Error> not_plain(std::string_view name) {
    return fail(fmt::format("{} is not a plain file", name));
}

Result<std::string> with_label(Result<std::string> content, const std::string& label, std::size_t max_bytes) {
    if (!content && content.error().kind() == ErrorKind::too_large) {
        return fail(fmt::format("{} is larger than {} KiB", label, max_bytes / 1024));
    }
    return with_context(std::move(content), label);
}

Result<> add_required_file(PackageFiles& files, const ReadFile& read, const std::string& name,
                           std::size_t max_bytes) {
    QV_TRY(Content content, read(name, max_bytes));
    if (!content) return missing(name);
    files[name] = *std::move(content);
    return {};
}

Result<> add_locale_files(PackageFiles& files, const ReadFile& read, const Tags& tags) {
    if (tags.size() > max_languages) return fail(fmt::format("more than {} languages", max_languages));
    Tags seen;
    for (const std::string& tag : tags) {
        if (!seen.insert(ascii_lower(tag)).second)
            return fail(fmt::format("the language {} is there twice", tag));
    }
    for (const std::string& tag : tags) {
        const std::string name = fmt::format("locales/{}.json", tag);
        QV_TRY(Content content, read(name, max_locale_bytes));
        if (!content) continue;
        QV_TRY(check_locale_file(*content, name));
        files[name] = *std::move(content);
    }
    return {};
}

Result<PluginPackage> read_package_files(const ReadFile& read, const Tags& tags, HostRules rules) {
    PluginPackage package;
    const std::string manifest(manifest_name);
    QV_TRY(add_required_file(package.files, read, manifest, max_manifest_bytes));
    QV_TRY(package.manifest, validate_manifest(package.files.at(manifest), rules));
    QV_TRY(add_required_file(package.files, read, "main.js", max_script_bytes));
    if (!is_valid_utf8(package.script())) return fail("main.js is not UTF-8 text");
    QV_TRY(add_locale_files(package.files, read, tags));
    return package;
}

// --- Archives -------------------------------------------------------------------------------------

std::string escaped(std::string_view name) {
    const std::string in_quotes = qv::quoted(name);
    std::string text;
    for (const char c : std::string_view(in_quotes).substr(1, in_quotes.size() - 2)) {
        if (c == '\'') text += '\\';
        text += c;
    }
    return text;
}

Result<std::vector<ZipEntry>> list_entries(ZipDirectory directory) {
    const auto too_many = fail(fmt::format("the package has more than {} files", max_entries));
    const auto broken = fail("the package's list of files is broken");
    if (directory.entry_count > max_entries) return too_many;
    if (directory.archive_offset != 0) return fail("the package has something in front of its archive");

    std::vector<ZipEntry> entries;
    for (;;) {
        const auto taken = take_zip_entry(directory.records);
        if (!taken) return broken;
        if (!*taken) break;
        const ZipEntry& entry = entries.emplace_back(**taken);
        if (!is_valid_utf8(entry.name)) return fail("a file name in the package is not UTF-8");
        if (entry.unicode_name.value_or(entry.name) != entry.name) {
            return fail(fmt::format("the package has a file with two names: {}", escaped(entry.name)));
        }
        if (entries.size() > max_entries) return too_many;
    }
    if (entries.size() < directory.entry_count) return broken;
    return entries;
}

bool is_safe_path(std::string_view path) {
    if (path.contains(':') || path.contains('\\') || has_control_character(path)) return false;
    const std::string enclosed = fmt::format("/{}/", path);
    return !enclosed.contains("//") && !enclosed.contains("/./") && !enclosed.contains("/../");
}

// Other programs unpack the whole archive, and must come to the same files as this one.
Result<> check_names(const std::vector<ZipEntry>& entries) {
    std::set<std::string> seen;
    for (const ZipEntry& entry : entries) {
        std::string_view path = entry.name;
        if (path.ends_with('/')) path.remove_suffix(1);
        if (!is_safe_path(path)) {
            return fail(fmt::format("the package has a file with an unsafe name: {}", escaped(entry.name)));
        }
        if (!seen.insert(lower_case(path)).second) {
            return fail(fmt::format("the package has the file {} twice", path));
        }
    }
    return {};
}

// "" or "folder/".
Result<std::string> find_prefix(const std::vector<ZipEntry>& entries) {
    std::vector<std::string_view> folders;
    for (const ZipEntry& entry : entries) {
        if (entry.name == manifest_name) return std::string();
        const std::size_t slash = entry.name.find('/');
        if (entry.name.substr(slash + 1) == manifest_name) folders.push_back(entry.name.substr(0, slash + 1));
    }
    if (folders.size() != 1) return missing(manifest_name);
    return std::string(folders.front());
}

Tags collect_locale_tags(const std::vector<ZipEntry>& entries, std::string_view prefix) {
    Tags tags;
    for (const ZipEntry& entry : entries) {
        if (!entry.name.starts_with(prefix)) continue;
        if (auto tag = locale_tag_from_path(entry.name.substr(prefix.size()))) tags.insert(*std::move(tag));
    }
    return tags;
}

// --- Folders --------------------------------------------------------------------------------------

Result<Tags> list_locale_tags(const fs::path& locales) {
    const auto info = platform::file_info(locales, platform::Links::keep);
    if (info && info->kind == platform::FileKind::link) return fail("locales is not a plain folder");
    Tags tags;
    const auto entries = platform::list_folder(locales);
    if (!entries && entries.error().kind() == ErrorKind::not_found) return tags;
    if (!entries) return fail(entries.error().with_context("locales"));
    for (const platform::FolderEntry& entry : *entries) {
        if (auto tag = locale_tag_from_path("locales/" + entry.name())) tags.insert(*std::move(tag));
    }
    return tags;
}

Result<Content> read_folder_file(const fs::path& folder, const std::string& name, std::size_t max_bytes) {
    const auto info = platform::file_info(folder / name, platform::Links::keep);
    if (!info && info.error().kind() == ErrorKind::not_found) return std::nullopt;
    if (!info) return fail(info.error().with_context(name));
    if (info->kind != platform::FileKind::file) return not_plain(name);
    return with_label(platform::read_file(folder / name, max_bytes), name, max_bytes);
}

}  // namespace

std::string files_digest_hex(const PackageFiles& files) {
    Sha256 digest;
    for (const auto& [name, content] : files) {
        media::LittleEndianWriter head;
        head.bytes(name).number(std::uint8_t{0}).number(std::uint64_t{content.size()});
        digest.update(head.written()).update(content);
    }
    return hex(digest.finish());
}

Result<PluginPackage> read_package_archive(ByteView archive) {
    QV_TRY(const ZipDirectory directory, with_context(find_zip_directory(archive), "not a plugin package"));
    QV_TRY(auto entries, list_entries(directory));
    QV_TRY(check_names(entries));
    entries.resize(directory.entry_count);  // other programs do not see the rest either
    QV_TRY(const std::string prefix, find_prefix(entries));

    const auto read_entry = [&](const std::string& name, std::size_t max_bytes) -> Result<Content> {
        const auto entry = std::ranges::find(entries, prefix + name, &ZipEntry::name);
        if (entry == entries.end()) return std::nullopt;
        if (entry->is_link) return not_plain(name);
        return with_label(read_zip_entry(archive, *entry, max_bytes), name, max_bytes);
    };
    return read_package_files(read_entry, collect_locale_tags(entries, prefix), HostRules::published);
}

Result<PluginPackage> read_plugin_folder(const fs::path& folder, HostRules rules) {
    QV_TRY(const Tags tags, list_locale_tags(folder / "locales"));
    return read_package_files(std::bind_front(read_folder_file, folder), tags, rules);
}

Result<PluginPackage> read_plugin_package(const fs::path& path) {
    QV_TRY(const auto info, with_context(platform::file_info(path), path_text(path)));
    if (info.kind == platform::FileKind::folder) return read_plugin_folder(path, HostRules::published);
    QV_TRY(const std::string archive,
           with_label(platform::read_file(path, max_package_bytes), "the package", max_package_bytes));
    return read_package_archive(archive);
}

}  // namespace qv::plugins
