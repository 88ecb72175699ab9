// The picture that goes to the clipboard next. mpv writes it for the interface, and it may show a private
// film.
//
// It lies in a folder of this process, which goes with it, or after a crash at the next start. Any thread.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace qv::home {

// Makes the folder if need be.
Result<std::filesystem::path> clipboard_picture();

void remove_own_clipboard_picture();
void remove_left_clipboard_pictures();

}  // namespace qv::home
