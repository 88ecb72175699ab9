// A torrent's folder is named "Title [HASH]" or "HASH", with the info hash in 40 hexadecimal digits.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/primitives/id160.h"

namespace qv::torrent {

// One path component of at most 255 bytes that is valid on other systems' disks too, whatever the title.
std::string derive_torrent_folder_name(const Id160& info_hash, const std::optional<std::string>& title);

// The info hash that a folder's name carries, in either case.
std::optional<Id160> info_hash_folder_name(std::string_view name);

// What stands before the hash in the longer form.
std::optional<std::string> title_of_folder_name(std::string_view name);

}  // namespace qv::torrent
