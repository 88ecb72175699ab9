// mpv's own configuration folder, "mpv-home", beside the folder of the fonts that the player has been given.
//
// What the viewer puts there is his: mpv.conf with its profiles, input.conf, scripts, fonts. mpv keeps the
// places in films only where the interface names a folder for them ("watch-later-directory").
//
// mpv also finds the player's fonts for subtitles through it. Before 0.36 it has no "sub-fonts-dir", but
// every version looks into the folder "fonts" in here. So that is a link to the player's fonts; if the viewer
// has brought a folder "fonts", or a link to one, each font gets a link in it. libass reads the fonts anew
// for each subtitle track that is selected.
#pragma once

#include <filesystem>
#include <vector>

#include "src/windows/playback/core_options.h"

namespace qv::windows {

// Makes the folder beside `fonts`, which need not exist yet, and adds the options that name it. An "include"
// of "~~/FILE" leads there, too. When `options` turn "config" off, mpv reads only the fonts there. Does
// nothing when they turn it on: then the configuration folder is the interface's choice.
void use_config_folder(const std::filesystem::path& fonts, std::vector<CoreOption>& options);

// For a font that has come since. On a disk without links the fonts are missing there, which is logged.
void link_fonts(const std::filesystem::path& fonts);

}  // namespace qv::windows
