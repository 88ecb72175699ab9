// The names of prepared copies: digests of the request and of the version of each file in it. They are
// stored, so the bytes that are hashed must never change.
#pragma once

#include <string>

#include "platform/files.h"
#include "src/cast/convert/prepare_requests.h"

namespace qv::cast {

// 16 digits and ".mp4"; with `sound`, "s", 15 digits and its extension.
std::string prepared_copy_cache_name(const PrepareArgs& args, const platform::FileInfo& source);

// "t", 15 digits and ".mp4". Looks at the files of the tracks.
std::string tracks_copy_cache_name(const TracksArgs& args, const platform::FileInfo& source);

}  // namespace qv::cast
