// Offers a program to the desktop, for its menu and for opening files and links.
//
//     QV_TRY(offer_program({.id = "app.quorvane2", .name = "Quorvane 2", .program = path,
//                           .opens = {"mkv", "mp3", "magnet:"}, .opens_first = {"mkv"}}));
//
// Works for this user alone, on desktops that follow the freedesktop.org rules (Desktop Entry, MIME
// applications). Everything here blocks on files. Callers that change the same offer take turns by
// themselves.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"

namespace qv::platform {

// A kind of file that desktops do not know by themselves.
struct NewFileType {
    std::string extension;
    std::string mime_type;
    std::string description;  // for people
};

struct OfferedProgram {
    std::string id;    // distinguishes it from all others; a plain name
    std::string name;  // for people
    std::filesystem::path program;
    // What it can open: extensions without their point, and kinds of links with their colon. The desktop
    // shows it wherever the viewer chooses a program, and starts it for what no other program opens. An
    // extension without a type, on this machine or in `new_types`, is passed over.
    std::vector<std::string> opens;
    // For which of these it becomes the default, unless the viewer has chosen one: a choice is never
    // replaced.
    std::vector<std::string> opens_first;
    std::vector<NewFileType> new_types;
};

// Takes the place of an earlier offer of the same id. After a failure or a crash a part may be in place,
// which the next offer completes and withdrawing removes.
Result<> offer_program(const OfferedProgram& offered);

// Whether the offer of this id starts this program.
bool is_offered(const std::string& id, const std::filesystem::path& program);

// The desktop goes back to what opened its files before. Nothing happens when there is no such offer.
Result<> withdraw_program(const std::string& id);

}  // namespace qv::platform
