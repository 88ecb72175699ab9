// Screenshots on the clipboard.
#pragma once

#include <filesystem>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::media {

// Puts a PNG file on the clipboard, as it is and as a plain bitmap, and deletes it. It stays when that fails.
Result<> move_screenshot_to_clipboard(const std::filesystem::path& png);

// The file of a bitmap with 32 bits for each pixel, for programs that know nothing else.
Result<Bytes> bitmap_of_png(ByteView png);

}  // namespace qv::media
