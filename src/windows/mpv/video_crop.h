// mpv's option "video-crop", for a libmpv that is older than it (0.36): a video filter does its work.
//
//     "1920x800+0+140"      these pixels of the film alone
//     "1920x800"            as many of its middle
//     "" and "0x0+0+0"      all of it
//
// As in mpv, a part that does not lie within the film leaves the film whole. The filter stands in mpv's list
// `vf`, which is all that remembers it. It needs frames in main memory, so a hardware decoder copies them
// there until `hwdec` is set anew.
//
// Mpv uses these by itself (src/windows/mpv/mpv.h).
#pragma once

#include <string>
#include <string_view>

#include "src/windows/mpv/lib_mpv.h"

namespace qv::windows {

inline constexpr std::string_view video_crop_option = "video-crop";

bool has_video_crop(const LibMpv& lib, mpv_handle* core);

// Returns an error code of mpv. Only for a core that has started.
int crop_with_filter(const LibMpv& lib, mpv_handle* core, std::string_view crop);

// The crop that a value of `vf` stands for; empty without one.
std::string crop_in_filters(std::string_view filters);

bool is_crop_filter(std::string_view filter);

}  // namespace qv::windows
