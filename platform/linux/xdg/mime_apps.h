// Which entry opens which type: the files mimeapps.list ("Association between MIME types and applications").
#pragma once

#include <string>
#include <vector>

#include "platform/linux/xdg/desktop_entries.h"
#include "platform/linux/xdg/key_file.h"
#include "platform/linux/xdg/mime_database.h"

namespace qv::platform::xdg {

inline constexpr const char* defaults_group = "Default Applications";
inline constexpr const char* added_group = "Added Associations";
inline constexpr const char* removed_group = "Removed Associations";

// All lists and entries at one moment. What cannot be read is empty. Types may be named by their aliases.
class MimeApps {
public:
    static MimeApps read();

    const MimeDatabase& database() const { return database_; }
    const std::vector<DesktopEntry>& entries() const { return entries_; }

    // Whether one of the user's own lists names a default, be that program installed or not.
    bool user_has_default(const std::string& type) const;
    // Whether one of them says that this entry is not for the type.
    bool user_removed(const std::string& type, const std::string& id) const;

    // The first installed default, else `first_associated`. Null when nothing opens the type.
    const DesktopEntry* opener(const std::string& type) const;
    // What opens the type for want of a default, the entry `except` aside.
    const DesktopEntry* first_associated(const std::string& type, const std::string& except = {}) const;

private:
    struct List {
        KeyFile file;
        bool users_own;
    };
    enum class Lists { users_own, all };

    std::vector<std::string> ids_in(Lists which, const char* group, const std::string& type) const;
    const DesktopEntry* first_installed(const std::vector<std::string>& ids) const;

    MimeDatabase database_;
    std::vector<DesktopEntry> entries_;
    std::vector<List> lists_;  // the most important first
};

}  // namespace qv::platform::xdg
