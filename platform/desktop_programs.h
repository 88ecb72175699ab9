// The programs that the desktop knows, which of them it opens a file with, and their icons.
//
// Everything here only reads, and blocks on files. What cannot be read counts as missing.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace qv::platform {

struct DesktopProgram {
    std::string id;  // "mpv", "org.videolan.VLC"
    std::filesystem::path program;
    std::string icon;  // for find_png_icon
};

struct DesktopPrograms {
    std::vector<DesktopProgram> installed;          // the user's own first
    std::map<std::string, DesktopProgram> openers;  // by extension, where one opens it
};

// `extensions`, without their point, are those whose openers are wanted.
DesktopPrograms read_desktop_programs(const std::vector<std::string>& extensions);

// The icon's PNG file that suits this many pixels best: the smallest that is not too small, else the largest.
std::optional<std::filesystem::path> find_png_icon(const std::string& icon, unsigned size);

}  // namespace qv::platform
