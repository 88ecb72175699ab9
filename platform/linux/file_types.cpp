#include "platform/file_types.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "platform/files.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/linux/xdg/mime_apps.h"
#include "platform/paths.h"

namespace qv::platform {

namespace {

namespace fs = std::filesystem;
using xdg::KeyFile;

// A program that is added to a type in the user's list comes before all of the machine's. So the one that
// opened the type until then is put ahead of it there, and noted in this group of the entry to be taken out
// again.
constexpr const char* kept_ahead_group = "X-Kept Ahead";

// Where an offer is written.
struct Places {
    std::string entry_id;
    fs::path entry;
    fs::path user_list;
};

Result<Places> places_of(const std::string& id) {
    if (!is_plain_name(id)) return fail("not a plain name", ErrorKind::invalid_input);
    const auto data = xdg::data_home();
    const auto config = xdg::config_home();
    if (!data || !config) return fail("this user has no home folder");
    const std::string entry_id = id + ".desktop";
    return Places{entry_id, *data / "applications" / entry_id, *config / "mimeapps.list"};
}

struct Types {
    std::set<std::string> all;
    std::set<std::string> first;  // for which the program becomes the default
};

std::set<std::string> types_of(const std::vector<std::string>& opened, const xdg::MimeDatabase& database) {
    std::set<std::string> types;
    for (const std::string& one : opened) {
        if (one.ends_with(':')) {
            types.insert("x-scheme-handler/" + one.substr(0, one.size() - 1));
        } else {
            std::ranges::move(database.media_types_of(one), std::inserter(types, types.end()));
        }
    }
    return types;
}

// A type without a program of its own is opened like its parent, Opus like any Ogg. Where the parent stays
// another program's, so must the type; the desktop shows the offer for the parent there as well.
bool follows_another_program(const xdg::MimeApps& apps, const std::string& type, const std::string& id,
                             const Types& types) {
    const auto stays_anothers = [&](const std::string& parent) {
        const auto* opener = apps.opener(parent);
        return types.all.contains(parent) && opener && opener->id != id &&
               (!types.first.contains(parent) || apps.user_has_default(parent));
    };
    return !apps.opener(type) && std::ranges::any_of(apps.database().parents_of(type), stays_anothers);
}

void describe(KeyFile& entry, const OfferedProgram& offered) {
    entry.set_text(xdg::entry_group, "Type", "Application");
    entry.set_text(xdg::entry_group, "Name", offered.name);
    entry.set_text(xdg::entry_group, "Exec", xdg::exec_value(offered.program));
    entry.set_text(xdg::entry_group, "StartupWMClass", offered.name);  // so that docks show one icon for both
    entry.set_list(xdg::entry_group, "Categories", {"AudioVideo", "Video", "Player"});
}

bool is_associated(const KeyFile& list, const std::string& type, const std::string& id) {
    const auto ids = list.list(xdg::added_group, type);
    return std::ranges::find(ids, id) != ids.end();
}

// Appends the id to the type's associations.
void associate(KeyFile& list, const std::string& type, const std::string& id) {
    if (is_associated(list, type, id)) return;
    auto ids = list.list(xdg::added_group, type);
    ids.push_back(id);
    list.set_list(xdg::added_group, type, ids);
}

void remove_id(KeyFile& list, const char* group, const std::string& type, const std::string& id) {
    auto ids = list.list(group, type);
    std::erase(ids, id);
    list.set_list(group, type, ids);
}

}  // namespace

Result<> offer_program(const OfferedProgram& offered) {
    QV_TRY(const Places places, places_of(offered.id));
    if (offered.program.native().contains('\n') || !is_valid_utf8(offered.program.native())) {
        return fail("the desktop cannot start a program with such a name", ErrorKind::unsupported);
    }
    QV_TRY(KeyFile list, KeyFile::read(places.user_list));  // one that cannot be read is not written over
    QV_TRY(xdg::install_mime_package(offered.id, offered.new_types));

    const auto apps = xdg::MimeApps::read();
    const Types types{types_of(offered.opens, apps.database()),
                      types_of(offered.opens_first, apps.database())};
    KeyFile entry = KeyFile::read(places.entry).value_or(KeyFile());
    describe(entry, offered);  // its group must be the file's first
    // xdg-open prefers any entry of the user's that names a type to all of the machine's. So a type that
    // stays another program's is offered in the list alone.
    std::vector<std::string> named_in_entry;
    for (const std::string& type : types.all) {
        if (apps.user_removed(type, places.entry_id)) continue;
        if (follows_another_program(apps, type, places.entry_id, types)) continue;
        const auto* former =
            types.first.contains(type) ? nullptr : apps.first_associated(type, places.entry_id);
        if (!former) {
            named_in_entry.push_back(type);
        } else if (list.list(xdg::added_group, type).empty()) {
            associate(list, type, former->id);
            entry.set_text(kept_ahead_group, type, former->id);
        }
        // An earlier offer has made it the default once: if there is none, the viewer has taken it out.
        const bool is_new = !is_associated(list, type, places.entry_id);
        if (types.first.contains(type) && is_new && !apps.user_has_default(type))
            list.set_list(xdg::defaults_group, type, {places.entry_id});
        associate(list, type, places.entry_id);
    }
    entry.set_list(xdg::entry_group, "MimeType", named_in_entry);
    QV_TRY(entry.save(places.entry));
    return list.save(places.user_list);
}

bool is_offered(const std::string& id, const fs::path& program) {
    const auto places = places_of(id);
    if (!places) return false;
    const auto entry = KeyFile::read(places->entry);
    return entry && entry->text(xdg::entry_group, "Exec") == xdg::exec_value(program);
}

// The entry goes last, so that a withdrawal that was cut short can be repeated.
Result<> withdraw_program(const std::string& id) {
    QV_TRY(const Places places, places_of(id));
    if (!path_exists(places.entry, Links::keep)) return xdg::remove_mime_package(id);
    // The desktop passes over a list that cannot be read, too.
    KeyFile list = KeyFile::read(places.user_list).value_or(KeyFile());
    const KeyFile entry = KeyFile::read(places.entry).value_or(KeyFile());
    for (const std::string& type : entry.keys(kept_ahead_group)) {
        remove_id(list, xdg::added_group, type, entry.text(kept_ahead_group, type));
    }
    for (const char* group : {xdg::defaults_group, xdg::added_group}) {
        for (const std::string& type : list.keys(group)) remove_id(list, group, type, places.entry_id);
    }
    QV_TRY(list.save(places.user_list));
    QV_TRY(xdg::remove_mime_package(id));
    return with_context(remove_file(places.entry), path_text(places.entry));
}

}  // namespace qv::platform
