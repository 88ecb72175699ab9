#include "src/media/ffmpeg/locate_ffmpeg.h"

#include <vector>

#include "platform/environment.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/program.h"

namespace qv::media {

namespace fs = std::filesystem;

std::optional<fs::path> locate_ffmpeg_exe(const fs::path& system_ffmpeg) {
    std::vector<fs::path> candidates;
    const auto add_folder = [&](const fs::path& folder) {
        candidates.push_back(folder / "ffmpeg.exe");
        candidates.push_back(folder / "ffmpeg");
    };
    if (const auto named = platform::environment_bytes("QVUI_FFMPEG")) candidates.emplace_back(*named);
    if (const auto program = platform::program_path()) {
        add_folder(program->parent_path());
        add_folder(program->parent_path() / "../Helpers");
    }
    // An empty value would name the working folder, which may be anybody's.
    if (const auto folder = platform::environment_bytes("MPV_LIB_DIR"); folder && !folder->empty()) {
        add_folder(fs::path(*folder) / "../ffmpeg-macos/bin");
        add_folder(*folder);
    }
    candidates.push_back(system_ffmpeg);
    for (const fs::path& candidate : candidates) {
        if (platform::is_file(candidate)) return platform::absolute_path(candidate);
    }
    return std::nullopt;
}

}  // namespace qv::media
