// `quorvane2 --preview-selftest OUT_DIR [OPTION…] FILE…`: times exact frames and measures their memory
// without a window, and leaves some frames in OUT_DIR for a person to look at. The report goes to standard
// output.
#pragma once

#include <filesystem>
#include <span>
#include <string>

#include "src/media/services/media_services.h"

namespace qv::windows {

// Takes the arguments after the option. Returns the exit code: 0 when all is well, 1 when a film, libmpv or
// the graphics card failed, 2 without a folder.
int run_preview_selftest(const std::filesystem::path& libmpv, media::MediaServices& media,
                         std::span<const std::string> arguments);

}  // namespace qv::windows
