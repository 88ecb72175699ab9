// Lets mpv draw subtitles with the fonts in a folder of the player's choice.
//
// Before 0.36 mpv has no "sub-fonts-dir". Every version looks into the folder "fonts" of its configuration
// folder, so it gets one with a link of that name. What the viewer puts into the configuration folder is his:
// if he has a folder "fonts" there, or a link to one, each font gets a link in it. libass reads the fonts
// anew for each subtitle track that is selected.
#pragma once

#include <filesystem>
#include <vector>

#include "src/windows/playback/core_options.h"

namespace qv::windows {

// Makes that configuration folder, "mpv-home", beside `fonts`, which need not exist yet, and adds the options
// that name it; an "include" of "~~/FILE" leads there, too. Does nothing when `options` turn "config" on:
// then the configuration folder is the interface's choice. mpv uses the folder without the fonts as well, or
// it would keep no places in films.
void use_fonts_folder(const std::filesystem::path& fonts, std::vector<CoreOption>& options);

// For a font that has come since. On a disk without links the fonts are missing there, which is logged.
void link_fonts(const std::filesystem::path& fonts);

}  // namespace qv::windows
