// Which program the desktop opens files and links with.
//
//     QV_TRY(offer_program({.id = "app.quorvane2", .name = "Quorvane 2", .program = path,
//                           .opens = {"mkv", "mp3", "magnet:"}, .opens_first = {"mkv"}}));
//
// Works for this user alone, on desktops that follow the freedesktop.org rules (Desktop Entry, MIME
// applications). Everything here reads and writes files.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"

namespace qv::platform {

struct OfferedProgram {
    std::string id;    // distinguishes it from all others; a plain name
    std::string name;  // for people
    std::filesystem::path program;
    // What it can open: extensions without their point, and kinds of links with their colon. The desktop
    // shows it wherever the viewer chooses a program. An extension that this machine has no type for is
    // passed over.
    std::vector<std::string> opens;
    // Which of these it opens without being chosen.
    std::vector<std::string> opens_first;
};

// Replaces an earlier offer of the same id.
Result<> offer_program(const OfferedProgram& offered);

// The desktop goes back to what opened its files before. Nothing happens when there is no such offer.
Result<> withdraw_program(const std::string& id);

}  // namespace qv::platform
