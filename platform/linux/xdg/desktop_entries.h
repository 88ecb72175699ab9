// The programs that have an entry on the desktop (Desktop Entry Specification).
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv::platform::xdg {

inline constexpr const char* entry_group = "Desktop Entry";

struct DesktopEntry {
    std::string id;  // "mpv.desktop"
    std::filesystem::path program;
    std::string icon;  // a name or a full path
    std::vector<std::string> mime_types;
};

// The user's, then the machine's, those of each folder by id. Left out are entries that are hidden, broken or
// shadowed by an earlier one, and those whose program is missing.
std::vector<DesktopEntry> read_desktop_entries();

// The value of the key Exec that hands files and links to this program.
std::string exec_value(const std::filesystem::path& program);

}  // namespace qv::platform::xdg
