// What the installer wants of the program it installs, updates or removes.
//
// It starts the program with one of these arguments and the version, and waits for its end:
//
//     quorvane2 --installer-after-install 2.0.1
//     quorvane2 --installer-before-update 2.0.0       the version that is being replaced
//     quorvane2 --installer-after-update 2.0.1
//     quorvane2 --installer-before-uninstall 2.0.1
#pragma once

#include <span>
#include <string>

#include "platform/updater/start_step.h"

namespace qv::app {

// Whether the program was started for the installer alone. Arguments without the program's own name.
bool started_by_installer(std::span<const std::string> arguments);

// Does what the installer asks for. Failures end up in the updater log and never stop the installer.
void run_installer_hook(std::span<const std::string> arguments);

// The updater's part in a normal start (platform/updater/start_step.h), with the hooks for the first run and
// for the restart after an update. Returns whether and how the updater has started this process.
platform::StartStep pass_updater_start_step(std::span<const std::string> arguments);

}  // namespace qv::app
