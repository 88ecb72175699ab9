#include "platform/desktop_programs.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>

#include "platform/files.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/linux/xdg/mime_apps.h"
#include "platform/paths.h"

namespace qv::platform {

namespace {

namespace fs = std::filesystem;

DesktopProgram program_of(const xdg::DesktopEntry& entry) {
    return {fs::path(entry.id).stem().native(), entry.program, entry.icon};
}

// Programs put their icons into the theme "hicolor" (Icon Theme Specification), old ones into "pixmaps".
std::vector<std::string> icon_folders(unsigned size) {
    std::array sizes{16U, 22U, 24U, 32U, 36U, 48U, 64U, 72U, 96U, 128U, 192U, 256U, 512U};
    const auto too_small = std::ranges::lower_bound(sizes, size);
    std::reverse(std::rotate(sizes.begin(), too_small, sizes.end()), sizes.end());
    std::vector<std::string> folders;
    folders.reserve(sizes.size() + 1);
    for (const unsigned side : sizes) folders.push_back(fmt::format("icons/hicolor/{0}x{0}/apps", side));
    folders.emplace_back("pixmaps");
    return folders;
}

}  // namespace

DesktopPrograms read_desktop_programs(const std::vector<std::string>& extensions) {
    const auto apps = xdg::MimeApps::read();
    DesktopPrograms programs;
    for (const auto& entry : apps.entries()) programs.installed.push_back(program_of(entry));
    for (const std::string& extension : extensions) {
        for (const std::string& type : apps.database().media_types_of(extension)) {
            if (const auto* opener = apps.opener(type))
                programs.openers.emplace(extension, program_of(*opener));
        }
    }
    return programs;
}

std::optional<fs::path> find_png_icon(const std::string& icon, unsigned size) {
    const bool has_extension = icon.ends_with(".png");
    if (icon.starts_with('/') && has_extension && is_file(icon)) return icon;
    if (!is_plain_name(icon)) return std::nullopt;
    const auto data_folders = xdg::all_data_folders();
    for (const std::string& folder : icon_folders(size)) {
        for (const fs::path& data : data_folders) {
            fs::path file = data / folder / (has_extension ? icon : icon + ".png");
            if (is_file(file)) return file;
        }
    }
    return std::nullopt;
}

}  // namespace qv::platform
