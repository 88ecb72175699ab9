// The folder in which a window works that another player opened.
//
// Its file "guest.pid" holds the id of the process that uses it. A folder whose process has ended is deleted
// by the players that are left.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "base/result.h"

namespace qv::guests {

Result<> write_guest_pid_file(const std::filesystem::path& guest_folder, std::uint32_t process);

// The number in guest.pid; nothing when there is none. Only 1 to 4,294,967,295 can name a process.
std::optional<std::int64_t> read_guest_pid(const std::filesystem::path& guest_folder);

}  // namespace qv::guests
