// The folders in which windows work that another player opened.
//
// They lie side by side under one root, each named by 16 hexadecimal digits. The file "guest.pid" in it holds
// the id of the process that uses it. Whoever opened a window deletes its folder when the window has ended;
// what is left behind, because that player had ended before, is swept by the next first player that starts
// and by everybody who opens another window.
//
// A window that has started also holds a lock on the file "guest.ID.lock", named by its process id. The lock
// ends with the process, so a sweep knows for certain that the window has ended, even if the id is in use
// again.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "base/result.h"
#include "platform/file_lock.h"
#include "platform/processes.h"

namespace qv::guests {

// QV_GUEST_ROOT, or the folder "guests" among what can be made again.
std::filesystem::path guest_root_dir();

Result<> write_guest_pid_file(const std::filesystem::path& guest_folder, std::uint32_t process);

// The number in guest.pid; nothing when there is none. Only 1 to 4,294,967,295 can name a process.
std::optional<std::int64_t> read_guest_pid(const std::filesystem::path& guest_folder);

// To be held by a window for as long as it uses the folder.
Result<platform::FileLock> lock_guest_folder(const std::filesystem::path& guest_folder);

// Deletes the folders whose window has ended. What was made in the last minute and has not been locked may
// belong to a window that is just being opened, and stays. Any number of processes may sweep at the same
// time.
void sweep_ended_guest_folders(const std::filesystem::path& root);

// The last thing a window does with its folder. One that lies elsewhere, or has a successor, stays.
void leave_guest_folder(const std::filesystem::path& guest_folder);

// Waits for the end of a window, and of its successors, and deletes its folder.
void watch_guest_window(const platform::Process& window, const std::filesystem::path& guest_folder);

}  // namespace qv::guests
