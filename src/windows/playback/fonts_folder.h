// Lets mpv draw subtitles with the fonts in a folder of the player's choice.
//
// Before 0.36 mpv has no "sub-fonts-dir". Every version looks into the folder "fonts" of its configuration
// folder, so it gets one that holds nothing but a link of that name. libass reads the fonts anew for each
// subtitle track that is selected.
#pragma once

#include <filesystem>

#include "base/result.h"
#include "src/windows/playback/core_options.h"

namespace qv::windows {

// Makes that configuration folder beside `fonts`, which need not exist yet, and adds the options that name
// it. Does nothing when `options` turn "config" on: then the configuration folder is the interface's choice.
// On a disk without links the fonts are missing there, which is the failure; mpv uses the folder
// nevertheless, or it would keep no places in films.
Result<> use_fonts_folder(const std::filesystem::path& fonts, std::vector<CoreOption>& options);

}  // namespace qv::windows
