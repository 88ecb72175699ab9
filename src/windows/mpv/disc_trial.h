// A trial of discs in folders and images. The libraries that mpv reads them with crash over a damaged one, or
// never return, and the player with them. So another process reads the disc first, as mpv will.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::windows {

inline constexpr std::string_view dvd_trial = "--try-dvd";
inline constexpr std::string_view blu_ray_trial = "--try-blu-ray";

// Nothing if that process has not survived. Else the title of a DVD that it has played: `title`, or the
// longest, as mpv does. 0 where there is no trial, as of a real drive. Waits for it, also while the disk is
// silent, as mpv would.
std::optional<int> try_disc(std::string_view trial, const std::string& path, int title = 0);

// Reads the disc and returns the exit code if this process was started for that.
std::optional<int> run_disc_trial(const std::vector<std::string>& arguments);

}  // namespace qv::windows
