// Another program's icon, in the form in which the interface shows it.
#pragma once

#include <optional>
#include <string>

namespace qv::system {

// A PNG whose longer side has 48 pixels, as a data URL. Nothing when the desktop has no readable PNG for the
// icon (platform/desktop_programs.h). Blocks on the disk.
std::optional<std::string> icon_data_url(const std::string& icon);

}  // namespace qv::system
