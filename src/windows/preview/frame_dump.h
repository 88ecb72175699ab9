// Previews as files, for a person to look at. A file that cannot be written is left out without a word.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "platform/graphics.h"

namespace qv::windows {

// A file in the folder that QVUI_PREVIEW_DUMP names; nothing without the switch.
std::optional<std::filesystem::path> dump_path(const std::string& name);

void dump_bytes(const std::filesystem::path& file, ByteView bytes);
// As an 8-bit RGBA PNG. PQ stays PQ.
void dump_frame(const std::filesystem::path& file, const platform::Picture& frame);
// An rgb10a2 picture as a 16-bit RGB PNG.
void dump_deep_frame(const std::filesystem::path& file, const platform::Picture& frame);

}  // namespace qv::windows
