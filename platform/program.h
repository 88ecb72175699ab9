// This process: where its program lies, who runs it, and where its output goes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::platform {

class File;

// Prepares the process. The first thing in main, before any thread starts and any file opens:
//   - takes down the environment, the program's path and the state of the standard streams,
//   - names the user's folders in APPDATA and LOCALAPPDATA when neither is set (see folders.h), and the file
//     with the display's password in XAUTHORITY,
//   - as root, takes root's own folders for those of another user that the environment names (`sudo -E`),
//   - has SDL, mpv's last choice for sound, use ALSA (SDL_AUDIODRIVER),
//   - makes room for the folder where libdvdcss keeps keys (DVDCSS_CACHE), which is chosen disc by disc,
//   - puts the null device where a standard stream is missing, so that no file of ours lands there,
//   - makes writing to a closed pipe or connection, or beyond the size that files may have here, an error
//     instead of the end of the process,
//   - raises the number of files that may be open as far as the system lets it.
// Tests and tools may leave it out; everything below then looks at its first use.
void begin_program();

// The words behind the program's name, to be called at once with what main is given. Every user of the
// machine can read a running program's command line, so no file or address stays there: only words that begin
// with "-".
std::vector<std::string> take_arguments(int count, char** arguments);

// The full path of the running program, as it was at the start: it stays right when an update replaces
// the file later.
Result<std::filesystem::path> program_path();

// Whether the running program's file has been moved, deleted or replaced, and so is no longer what lies at
// `path`.
bool program_has_left(const std::filesystem::path& path);

// Turns this process into another program, with the same id, streams and environment. Returns only a failure.
// Called before other threads have work that must not be cut off.
Error replace_program(const std::filesystem::path& program, std::span<const std::string> arguments);

// How many files this process may have open at once, sockets included.
std::size_t open_files_limit();

std::uint32_t process_id();

// A stable text for the user this process runs as. Two processes of one user get the same text.
std::string user_identity();

// From now on this process does not simply end when the system, its terminal or another program asks it to:
// `end` is called instead, on a thread of its own, at every such request, with the system's word for it
// ("Terminated"). Called once.
Result<> on_end_request(std::function<void(std::string_view reason)> end);
// Nobody is to be told any longer: such a request ends the program at once.
void stop_following_end_requests();

// What a standard stream was connected to when the program started.
enum class StreamKind {
    missing,  // nothing: whoever started the program closed it
    console,  // a terminal
    device,   // another character device, such as the null device
    other,    // a file, a pipe, a socket
};
StreamKind standard_error_kind();

// From now on standard output and standard error both go to the end of this file. The file may be
// renamed or deleted meanwhile, and the caller's File may be closed.
Result<> send_output_to(const File& file);

}  // namespace qv::platform
