// The program "Update.exe", which alone opens packages, and the setup program made of it (setup_program.h).
//
// For people:
//     Quorvane2-setup [--portable] [FOLDER]
//         installs; by default into "Quorvane2" in the user's data folder, a portable copy in the working one
//     Update.exe uninstall
//         removes the copy that it lies in
//
// For the player (platform/updater.h):
//     Update.exe apply ROOT [--after PID] [--restart]
//         installs the waiting update once that process has ended, and starts whichever version is there then
//     Update.exe patch BASE TARGET DELTA…
//         rebuilds a package file and prints its version
//
// A failure is one line on standard error, or for `apply` in the updater log, and the exit code 1.
#pragma once

#include <span>
#include <string>

namespace qv::installer {

// Arguments without the program's own name. Returns the exit code.
int run_helper(std::span<const std::string> arguments);

}  // namespace qv::installer
