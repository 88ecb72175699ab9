#include "platform/linux/xdg/base_folders.h"

#include <pwd.h>
#include <unistd.h>

#include <array>

#include "platform/environment.h"
#include "platform/paths.h"

namespace qv::platform::xdg {

namespace {

namespace fs = std::filesystem;

std::optional<fs::path> user_folder(std::string_view variable, std::string_view below_home) {
    if (auto chosen = absolute_folder_in(variable)) return chosen;
    auto home = absolute_folder_in("HOME");
    if (!home) home = home_in_user_entry();
    if (!home) return std::nullopt;
    return *home / below_home;
}

std::vector<fs::path> machine_folders(std::string_view variable, std::string_view usual) {
    const std::string chosen = environment_bytes(variable).value_or("");
    auto folders = split_search_path(chosen.empty() ? usual : std::string_view(chosen));
    std::erase_if(folders, [](const fs::path& folder) { return !folder.is_absolute(); });
    return folders;
}

}  // namespace

std::optional<fs::path> absolute_folder_in(std::string_view variable) {
    fs::path folder = environment_bytes(variable).value_or("");
    if (!folder.is_absolute()) return std::nullopt;
    return folder;
}

std::optional<fs::path> home_in_user_entry() {
    passwd entry{};
    passwd* found = nullptr;
    std::array<char, 4096> buffer{};
    ::getpwuid_r(::geteuid(), &entry, buffer.data(), buffer.size(), &found);
    if (!found || found->pw_dir[0] != '/') return std::nullopt;
    return fs::path(found->pw_dir);
}

std::optional<fs::path> data_home() { return user_folder("XDG_DATA_HOME", ".local/share"); }
std::optional<fs::path> config_home() { return user_folder("XDG_CONFIG_HOME", ".config"); }
std::optional<fs::path> cache_home() { return user_folder("XDG_CACHE_HOME", ".cache"); }

std::vector<fs::path> data_dirs() { return machine_folders("XDG_DATA_DIRS", "/usr/local/share:/usr/share"); }
std::vector<fs::path> config_dirs() { return machine_folders("XDG_CONFIG_DIRS", "/etc/xdg"); }

std::vector<fs::path> all_data_folders() {
    auto folders = data_dirs();
    if (auto own = data_home()) folders.insert(folders.begin(), *std::move(own));
    return folders;
}

}  // namespace qv::platform::xdg
