#include "src/home/folders.h"

#include "platform/environment.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/paths.h"
#include "platform/program.h"
#include "platform/updater/installation.h"

namespace qv::home {

namespace fs = std::filesystem;

namespace {

constexpr const char* user_folder = "app.quorvane2";

std::optional<fs::path> path_in(std::string_view variable) {
    auto value = platform::environment_bytes(variable);
    if (!value) return std::nullopt;
    return fs::path(*std::move(value));
}

std::optional<fs::path> guest_folder() {
    auto folder = path_in("QV_GUEST_DIR");
    return folder && !folder->empty() ? folder : std::nullopt;
}

std::optional<fs::path> beside_program(const char* name) {
    const auto program = platform::program_path();
    if (!program) return std::nullopt;
    auto path = program->parent_path() / name;
    return platform::path_exists(path) ? std::optional(std::move(path)) : std::nullopt;
}

std::optional<fs::path> find_portable_root() {
    const auto copy = platform::Installation::own();
    return copy && copy->is_portable() ? std::optional(copy->root()) : std::nullopt;
}

std::optional<fs::path> find_portable_data_dir() {
    if (!portable_root() || platform::is_closed_to_root(*portable_root())) return std::nullopt;
    return *portable_root() / "Quorvane2-data";
}

// Asks its disk once.
const std::optional<fs::path>& portable_data_dir() {
    static const auto& folder = *new std::optional<fs::path>(find_portable_data_dir());
    return folder;
}

// What lies beside the program in an installed copy lies here in the source tree.
fs::path source_interface() { return fs::path(QV_SOURCE_FOLDER) / "interface"; }

}  // namespace

fs::path resolve_data_dir() {
    if (auto folder = guest_folder()) return *folder;
    if (auto folder = path_in("QVUI_DATA_DIR")) return *folder;
    if (const auto& folder = portable_data_dir()) return *folder;
    return platform::roaming_folder().value_or(fs::path()) / user_folder;
}

fs::path resolve_first_player_dir() { return path_in("QV_GUEST_ORIGIN").value_or(resolve_data_dir()); }

fs::path resolve_cache_dir() {
    if (!guest_folder() && !path_in("QVUI_DATA_DIR") && !portable_data_dir()) {
        if (auto folder = platform::local_folder()) return *folder / user_folder / "cache";
    }
    return resolve_data_dir() / "cache";
}

const std::optional<fs::path>& portable_root() {
    static const auto& root = *new std::optional<fs::path>(find_portable_root());
    return root;
}

fs::path follow_portable_root(const fs::path& path) {
    if (!portable_root() || !platform::lies_within(path, *portable_root())) return path;
    static const auto& root = *new fs::path(platform::path_through_renames(*portable_root()));
    return root / path.lexically_relative(*portable_root());
}

std::optional<fs::path> find_ui_package() { return beside_program("interface.js"); }

bool installed_layout_present() { return find_ui_package().has_value(); }

fs::path resolve_ui_package_path() {
    if (auto package = path_in("QVUI_PAYLOAD")) return *package;
    return find_ui_package().value_or(source_interface() / "interface.js");
}

fs::path resolve_resources_dir() {
    if (auto folder = path_in("QVUI_RESOURCES")) return *folder;
    return beside_program("resources").value_or(source_interface() / "resources");
}

bool guest_dir_env_is_set() { return guest_folder().has_value(); }

std::optional<std::string> guest_update_block_reason() {
    if (guest_dir_env_is_set()) return "a window opened by another player";
    const auto program = platform::program_path();
    if (program && platform::is_closed_to_root(*program)) return "a copy of another user, started by root";
    return std::nullopt;
}

}  // namespace qv::home
