// Makes a copy of the player the handler of its file types and of magnet links, for this user: in the
// settings tree (association_tree.h) and on the desktop (platform/file_types.h). One copy is registered at a
// time.
//
// Any thread or process; all block on the disk, and changes take turns at the settings tree.
#pragma once

#include <filesystem>

#include "base/result.h"
#include "src/system/file_types/association_tree.h"

namespace qv::system {

// The tree is saved last and in one piece, so a first registration that was cut short does not read `all`.
Result<> register_file_associations(const std::filesystem::path& program);

// What cannot be read is not registered.
AssociationState read_association_state(const std::filesystem::path& program);

// Leaves alone what another copy has taken over.
Result<> unregister_file_associations(const std::filesystem::path& program);

}  // namespace qv::system
