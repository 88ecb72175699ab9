#include "src/media/ffmpeg/capabilities.h"

#include <sstream>
#include <utility>

#include "base/text.h"
#include "platform/processes.h"

namespace qv::media {

std::vector<std::string> list_ffmpeg_capabilities(const std::filesystem::path& ffmpeg, std::string flag) {
    const auto finished =
        platform::run_program({.program = ffmpeg, .arguments = {"-hide_banner", std::move(flag)}});
    if (!finished) return {};

    // A legend, a row of dashes, then rows such as " E matroska,webm   Matroska".
    std::istringstream lines(lossy_utf8(finished->output));
    std::string line;
    while (std::getline(lines, line) && !trim_start(line).starts_with("--")) {
    }
    std::vector<std::string> names;
    while (std::getline(lines, line)) {
        std::string flags;
        std::string column;
        std::istringstream(line) >> flags >> column;
        std::istringstream pieces(column);
        for (std::string name; std::getline(pieces, name, ',');) names.push_back(name);
    }
    return names;
}

}  // namespace qv::media
