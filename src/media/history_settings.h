// What the viewer has set for the history, as the interface keeps it in its storage.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "src/media/private_list.h"

namespace qv::media {

// Reads the settings that stand under a key of the storage's entries, with the folder of torrents beside
// them. What is missing or of another kind is as if the viewer had never set it: everything is remembered.
PrivateMediaList read_private_media_settings(const JsonArray& entries, std::string_view key);

// The texts in an array, without whatever else is in it; none when there is no array.
std::vector<std::string> texts_in(const Json* array);

}  // namespace qv::media
