#include "platform/linux/xdg/mime_apps.h"

#include <algorithm>

#include "base/text.h"
#include "platform/environment.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/paths.h"

namespace qv::platform::xdg {

namespace {

namespace fs = std::filesystem;

// The lists that one folder may hold, the most important first. The last is the name of former times.
std::vector<std::string> list_names() {
    std::vector<std::string> names;
    for (const fs::path& desktop : split_search_path(environment_text("XDG_CURRENT_DESKTOP").value_or(""))) {
        names.push_back(ascii_lower(desktop.native()) + "-mimeapps.list");
    }
    names.insert(names.end(), {"mimeapps.list", "defaults.list"});
    return names;
}

bool contains(const std::vector<std::string>& ids, const std::string& id) {
    return std::ranges::find(ids, id) != ids.end();
}

}  // namespace

MimeApps MimeApps::read() {
    MimeApps apps;
    apps.database_ = MimeDatabase::read();
    apps.entries_ = read_desktop_entries();
    const auto read_lists_in = [&, names = list_names()](const fs::path& folder, bool users_own) {
        for (const std::string& name : names) {
            if (auto file = KeyFile::read(folder / name))
                apps.lists_.push_back({*std::move(file), users_own});
        }
    };
    if (const auto home = config_home()) read_lists_in(*home, true);
    for (const fs::path& folder : config_dirs()) read_lists_in(folder, false);
    if (const auto home = data_home()) read_lists_in(*home / "applications", true);
    for (const fs::path& folder : data_dirs()) read_lists_in(folder / "applications", false);
    return apps;
}

bool MimeApps::user_has_default(const std::string& type) const {
    return !ids_in(Lists::users_own, defaults_group, type).empty();
}

bool MimeApps::user_removed(const std::string& type, const std::string& id) const {
    return contains(ids_in(Lists::users_own, removed_group, type), id);
}

const DesktopEntry* MimeApps::opener(const std::string& type) const {
    const DesktopEntry* chosen = first_installed(ids_in(Lists::all, defaults_group, type));
    return chosen ? chosen : first_associated(type);
}

const DesktopEntry* MimeApps::first_associated(const std::string& type, const std::string& except) const {
    auto ids = ids_in(Lists::all, added_group, type);
    const auto removed = ids_in(Lists::all, removed_group, type);
    const auto is_type = [&, wanted = database_.canonical(type)](const std::string& named) {
        return database_.canonical(named) == wanted;
    };
    for (const DesktopEntry& entry : entries_) {
        if (std::ranges::any_of(entry.mime_types, is_type) && !contains(removed, entry.id)) {
            ids.push_back(entry.id);
        }
    }
    std::erase(ids, except);
    return first_installed(ids);
}

std::vector<std::string> MimeApps::ids_in(Lists which, const char* group, const std::string& type) const {
    const std::string wanted = database_.canonical(type);
    std::vector<std::string> ids;
    for (const List& list : lists_) {
        if (which == Lists::users_own && !list.users_own) continue;
        for (const std::string& key : list.file.keys(group)) {
            if (database_.canonical(key) != wanted) continue;
            std::ranges::move(list.file.list(group, key), std::back_inserter(ids));
        }
    }
    return ids;
}

const DesktopEntry* MimeApps::first_installed(const std::vector<std::string>& ids) const {
    for (const std::string& id : ids) {
        const auto found = std::ranges::find(entries_, id, &DesktopEntry::id);
        if (found != entries_.end()) return &*found;
    }
    return nullptr;
}

}  // namespace qv::platform::xdg
