// The folders of the XDG Base Directory Specification, read afresh from the environment at each call.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

namespace qv::platform::xdg {

// The folder that the variable names. A relative path counts as none.
std::optional<std::filesystem::path> absolute_folder_in(std::string_view variable);

// The home that the system names for this user, whatever the environment says.
std::optional<std::filesystem::path> home_in_user_entry();

// The user's own. Nothing for a user without a home.
std::optional<std::filesystem::path> data_home();
std::optional<std::filesystem::path> config_home();
std::optional<std::filesystem::path> cache_home();

// The machine's, the most important first.
std::vector<std::filesystem::path> data_dirs();
std::vector<std::filesystem::path> config_dirs();

// `data_home`, then `data_dirs`.
std::vector<std::filesystem::path> all_data_folders();

}  // namespace qv::platform::xdg
