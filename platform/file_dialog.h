// The desktop's own dialog in which the viewer chooses files (FileChooser of the XDG desktop portal).
#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <vector>

#include "base/result.h"

namespace qv::platform {

struct FileDialog {
    bool multiple = false;     // more than one may be chosen
    bool folders = false;      // folders instead of files
    std::uint32_t window = 0;  // the window that it belongs to (Window::id); 0 for none
    std::stop_token stop{};    // closes the dialog, as if the viewer had changed his mind
};

// Waits until the viewer has chosen, in the dialog's order; nothing when he changed his mind. Fails when the
// desktop has no such dialog. Call from a thread that may wait for long.
Result<std::vector<std::filesystem::path>> run_open_file_dialog(const FileDialog& dialog);

}  // namespace qv::platform
