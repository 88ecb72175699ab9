// Entries of the parameter lists of libmpv's render API.
#pragma once

#include <mpv/render.h>

namespace qv::windows {

inline mpv_render_param parameter(mpv_render_param_type type, const void* data) {
    return {type, const_cast<void*>(data)};
}
inline constexpr mpv_render_param last_parameter{MPV_RENDER_PARAM_INVALID, nullptr};

// For MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME.
inline constexpr int never_block = 0;

}  // namespace qv::windows
