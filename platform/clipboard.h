// The desktop's clipboard (the selection CLIPBOARD of the ICCCM).
//
//     put_on_clipboard({{"image/png", png}, {"text/plain", "a picture"}});
#pragma once

#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::platform {

struct ClipboardForm {
    std::string type;  // a MIME type
    Bytes content;
};

// Replaces everything on the clipboard by one thing in several forms, of which other programs take the one
// that they know. It stays in memory until somebody puts something else there; after the end of this program
// only where the desktop has a clipboard manager, which is given 2 s to copy it. Blocks its thread; any
// thread will do.
Result<> put_on_clipboard(std::vector<ClipboardForm> forms);

}  // namespace qv::platform
