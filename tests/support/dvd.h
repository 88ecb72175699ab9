// Small DVDs for tests, made by ffmpeg and dvdauthor.
#pragma once

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include "platform/processes.h"
#include "tests/support/film.h"

namespace qv::test {

// A disc's folder with one film, behind which a menu plays for ever, or what else `after` says.
inline void make_dvd(const std::filesystem::path& folder, const std::string& seconds,
                     const std::string& after = "call menu;") {
    const std::string film = folder.native() + ".mpg";
    run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=352x288:r=25:d=" + seconds, "-f", "lavfi", "-i",
                "sine=d=" + seconds, "-target", "pal-dvd", "-s", "352x288", film});
    const std::string video = R"(<video format="pal"/><pgc><vob file=")" + film + R"("/><post>)";
    const std::string project = folder.native() + ".xml";
    std::ofstream(project) << R"(<dvdauthor format="pal"><vmgm/><titleset><menus>)" << video
                           << "jump cell 1;</post></pgc></menus><titles>" << video << after
                           << "</post></pgc></titles></titleset></dvdauthor>";
    const auto made = platform::run_program(
        {.program = "/usr/bin/dvdauthor", .arguments = {"-o", folder.native(), "-x", project}});
    if (!made || made->exit_code != 0) throw std::runtime_error("dvdauthor: " + (made ? made->errors : ""));
}

}  // namespace qv::test
