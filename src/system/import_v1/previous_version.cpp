#include "src/system/import_v1/previous_version.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/environment.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "src/home/folders.h"
#include "src/home/switches.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view user_folder_name = "app.quorvane";
constexpr std::string_view storage_suffix = "Default/Local Storage/leveldb";
constexpr std::string_view magnet_command_key = R"(Software\Classes\Quorvane.Magnet\shell\open\command)";
constexpr std::string_view portable_prefix = "portable:";

bool search_is_allowed() {
    if (home::guest_dir_env_is_set() || home::switch_is_off("QVUI_IMPORT_V1")) return false;
    return !platform::environment_bytes("QVUI_DATA_DIR") || home::switch_is_on("QVUI_IMPORT_V1");
}

std::optional<PreviousVersion> installed_copy() {
    const auto all_roaming = platform::roaming_folder();
    const auto all_local = platform::local_folder();
    if (!all_roaming || !all_local) return std::nullopt;
    const fs::path roaming = *all_roaming / user_folder_name;
    const fs::path local = *all_local / user_folder_name;
    const fs::path storage = local / "EBWebView" / storage_suffix;
    if (!platform::is_folder(storage)) return std::nullopt;
    return PreviousVersion{.id = "installed",
                           .kind = "installed",
                           .folder = roaming,
                           .storage_dirs = {storage},
                           .config_dir = roaming,
                           .data_dirs = {roaming, local}};
}

std::string_view program_of(std::string_view command) {
    if (!command.starts_with('"')) return command.substr(0, command.find(' '));
    command.remove_prefix(1);
    return command.substr(0, command.find('"'));
}

std::optional<PreviousVersion> registered_portable_copy() {
    const auto registry = platform::Registry::read();
    if (!registry) return std::nullopt;
    const std::string command = registry->value(platform::Root::user, magnet_command_key, "").value_or("");
    const auto folder = platform::parent_folder(program_of(command));
    if (!folder || !platform::path_exists(*folder / ".portable")) return std::nullopt;
    return portable_previous_version(*folder);
}

}  // namespace

std::vector<PreviousVersion> find_previous_version() {
    std::vector<PreviousVersion> found;
    if (!search_is_allowed()) return found;
    if (auto copy = installed_copy()) found.push_back(*std::move(copy));
    if (auto copy = registered_portable_copy()) found.push_back(*std::move(copy));
    return found;
}

std::optional<PreviousVersion> portable_previous_version(const fs::path& folder) {
    const auto own =
        platform::parent_folder(platform::last_name(folder) == ".data" ? folder : folder / ".data");
    if (!own) return std::nullopt;
    const fs::path data = *own / ".data";
    std::vector storage_dirs{data / "webview/EBWebView" / storage_suffix, data / "webview" / storage_suffix};
    std::erase_if(storage_dirs, [](const fs::path& storage) { return !platform::is_folder(storage); });
    if (storage_dirs.empty()) return std::nullopt;
    return PreviousVersion{.id = std::string(portable_prefix) + path_text(*own),
                           .kind = "portable",
                           .folder = *own,
                           .storage_dirs = std::move(storage_dirs),
                           .config_dir = data / "config",
                           .data_dirs = {data / "data"}};
}

Result<PreviousVersion> resolve_previous_version(std::string_view id) {
    for (PreviousVersion& copy : find_previous_version()) {
        if (copy.id == id) return std::move(copy);
    }
    if (id.starts_with(portable_prefix) && !home::guest_dir_env_is_set()) {
        if (auto copy = portable_previous_version(id.substr(portable_prefix.size()))) return *std::move(copy);
    }
    return fail("not_found", ErrorKind::not_found);
}

bool leveldb_in_use(std::span<const fs::path> storage_dirs) {
    return std::ranges::any_of(
        storage_dirs, [](const fs::path& folder) { return platform::FileLock::is_held(folder / "LOCK"); });
}

}  // namespace qv::system
