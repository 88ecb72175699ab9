// What every normal start of a program does for the updater, before it reads any file that came with it.
//
// It applies an update that was left waiting, when no other window of the copy is open; the process then
// turns into the new version, with the same arguments, and passes this step again. So does a process whose
// program was replaced while it was starting. Without a waiting update the step takes a few system calls.
//
// From then on, until the process ends, no update replaces this copy's files.
//
// Nothing here stops a start: failures are logged, and the version that is there runs.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace qv::platform {

// Set for a program that the updater starts, to one of the two values below. The step takes it out again.
inline constexpr std::string_view restart_variable = "QV_UPDATER_RESTART";
inline constexpr std::string_view restart_updated = "updated";
inline constexpr std::string_view restart_unchanged = "unchanged";

struct StartStep {
    bool first_run = false;      // the first start after the installation
    bool restarted = false;      // by the updater
    bool updated = false;        // and into a new version
    bool update_failed = false;  // one could not be installed just now
};

// A program that is started from the file manager works in "current", which an update deletes. This notes the
// working folder's name before, to enter the folder that bears it afterwards.
class WorkingFolder {
public:
    WorkingFolder();
    void enter_again() const;

private:
    std::filesystem::path name_;
};

enum class WaitingUpdate { apply, leave };

// Arguments without the program's own name. Called before any other thread is at work.
StartStep run_start_step(std::span<const std::string> arguments, WaitingUpdate waiting);

// Whether processes beside this one have passed the step in this copy and still run. Any thread.
bool other_windows_are_open();

}  // namespace qv::platform
