#include "platform/linux/xdg/mime_database.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <sstream>

#include "base/text.h"
#include "platform/files.h"
#include "platform/linux/gio.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/processes.h"

namespace qv::platform::xdg {

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_table_bytes = 4 << 20;
constexpr std::chrono::seconds rebuild_timeout{8};

std::istringstream table_in(const fs::path& data_folder, std::string_view name) {
    return std::istringstream(read_file(data_folder / "mime" / name, max_table_bytes).value_or(""));
}

bool is_sound_or_video(const std::string& type) {
    return type.starts_with("audio/") || type.starts_with("video/");
}

std::string xml_text(const std::string& text) {
    return Gio<char>(::g_markup_escape_text(text.c_str(), -1)).get();
}

std::string package_text(std::span<const NewFileType> types) {
    std::string text =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<mime-info xmlns=\"http://www.freedesktop.org/standards/shared-mime-info\">\n";
    for (const NewFileType& type : types) {
        text += fmt::format(
            "  <mime-type type=\"{}\"><comment>{}</comment><glob pattern=\"*.{}\"/></mime-type>\n",
            xml_text(type.mime_type), xml_text(type.description), xml_text(type.extension));
    }
    return text + "</mime-info>\n";
}

// A machine without the tool has no database that anybody reads.
Result<> rebuild_tables(const fs::path& mime_folder) {
    const auto tool = find_program("update-mime-database");
    if (!tool) return {};
    const auto started = start_program({.program = *tool,
                                        .arguments = {mime_folder.native()},
                                        .environment = {{"PKGSYSTEM_ENABLE_FSYNC", "0"}}});
    if (!started) return fail(started.error().with_context("update-mime-database"));
    if (started->process.wait_before(rebuild_timeout) == 0) return {};
    started->process.kill();
    return fail("update-mime-database failed in " + path_text(mime_folder));
}

}  // namespace

MimeDatabase MimeDatabase::read() {
    MimeDatabase database;
    for (const fs::path& folder : all_data_folders()) {
        auto globs = table_in(folder, "globs2");
        for (std::string line; std::getline(globs, line);) {  // 50:video/mp4:*.mp4
            const std::size_t type = line.find(':') + 1;
            const std::size_t pattern = line.find(":*.", type);
            if (line.starts_with('#') || pattern == std::string::npos) continue;
            database.types_by_extension_[line.substr(pattern + 3)].push_back(
                line.substr(type, pattern - type));
        }
        auto aliases = table_in(folder, "aliases");
        for (std::string alias, type; aliases >> alias >> type;) database.aliases_.emplace(alias, type);
        auto subclasses = table_in(folder, "subclasses");
        for (std::string type, parent; subclasses >> type >> parent;)
            database.parents_[type].push_back(parent);
    }
    return database;
}

std::vector<std::string> MimeDatabase::media_types_of(const std::string& extension) const {
    const auto found = types_by_extension_.find(extension);
    if (found == types_by_extension_.end()) return {};
    std::vector<std::string> types = found->second;
    const bool has_media = std::ranges::any_of(types, is_sound_or_video);
    std::erase_if(types, [&](const std::string& type) {
        return has_media ? !is_sound_or_video(type) : type.starts_with("text/");
    });
    return types;
}

std::string MimeDatabase::canonical(const std::string& type) const {
    const auto found = aliases_.find(type);
    return found == aliases_.end() ? type : found->second;
}

std::vector<std::string> MimeDatabase::parents_of(const std::string& type) const {
    const auto found = parents_.find(type);
    return found == parents_.end() ? std::vector<std::string>() : found->second;
}

Result<> install_mime_package(const std::string& id, std::span<const NewFileType> types) {
    if (types.empty()) return remove_mime_package(id);
    const auto home = data_home();
    if (!home) return fail("this user has no home folder");
    const fs::path package = *home / "mime/packages" / (id + ".xml");
    QV_TRY(with_context(create_folders(package.parent_path()), path_text(package)));
    QV_TRY(with_context(replace_file(package, package_text(types)), path_text(package)));
    return rebuild_tables(*home / "mime");
}

Result<> remove_mime_package(const std::string& id) {
    const auto home = data_home();
    if (!home) return {};
    const fs::path package = *home / "mime/packages" / (id + ".xml");
    if (!path_exists(package, Links::keep)) return {};
    QV_TRY(with_context(remove_file(package), path_text(package)));
    return rebuild_tables(*home / "mime");
}

}  // namespace qv::platform::xdg
