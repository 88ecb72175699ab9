// The player's registration as it stands in the settings tree. Functions of the tree alone, which know a copy
// of the player by the full path of its program.
//
//     Software\Classes\Quorvane2.mkv     a ProgId, as is Quorvane2.Magnet: name, icon, command
//     Software\Classes\.mkv              its default, with the former one in "Quorvane2.mkv_backup"
//     Software\Quorvane2\Capabilities    all that it opens; named in Software\RegisteredApplications
//     Software\Quorvane2\Associations    for each copy that has registered, the scheme that it wrote
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/registry.h"
#include "src/system/file_types/file_type_list.h"

namespace qv::system {

inline constexpr std::string_view application_name = "Quorvane 2";
// To be raised whenever a registration changes: every installed copy then registers anew.
inline constexpr std::string_view registration_scheme = "3";

// How much of a registration is in place and starts a certain copy.
enum class AssociationState { all, some, none };
constexpr auto json_names(AssociationState) {
    using enum AssociationState;
    return json_enum<AssociationState>({{"all", all}, {"some", some}, {"none", none}});
}

// Takes the types over from any other copy, and drops the markers of copies whose program is gone from the
// disk. Takes no default that the viewer has chosen, and keeps the first backup of each that it takes.
void write_associations(platform::Registry& tree, std::span<const Group> groups, const std::string& program);

AssociationState association_state(const platform::Registry& tree, std::span<const Group> groups,
                                   const std::string& program);

// Removes this copy's marker and what starts this copy, and restores the former defaults. What another copy
// has taken over stays.
void remove_associations(platform::Registry& tree, std::span<const Group> groups, const std::string& program);

}  // namespace qv::system
