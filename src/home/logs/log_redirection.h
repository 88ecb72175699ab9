// Keeping the log of a player that was started without a place to write to.
#pragma once

#include <array>
#include <filesystem>
#include <optional>

namespace qv::home {

// From now on everything written to standard output and standard error goes to "quorvane.log" in the data
// folder; the log of the last run becomes "quorvane.prev.log". While another player writes its log there,
// this one adds to it and moves nothing. When the file cannot be written, all stays as it was.
// Called once, before anything is logged and any thread starts.
void redirect_log();

// The logs of this run and the last one, whether they exist or not.
std::array<std::filesystem::path, 2> player_logs();

// The log file, when this process writes to one.
const std::optional<std::filesystem::path>& log_file_path();

}  // namespace qv::home
