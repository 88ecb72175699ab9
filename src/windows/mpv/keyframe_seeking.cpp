#include "src/windows/mpv/keyframe_seeking.h"

#include <fmt/core.h>

#include <cstdint>
#include <string>
#include <utility>

#include "platform/log.h"

namespace qv::windows {

namespace {

// In seconds. Broadcasters and discs have a keyframe at least as often.
constexpr const char* keyframe_gap = "2";

bool has_hevc(const Mpv& mpv) {
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i)
        if (mpv.text(fmt::format("track-list/{}/codec", i).c_str()) == "hevc") return true;
    return false;
}

}  // namespace

void seek_from_keyframes(const Mpv& mpv) {
    if (mpv.text("file-format") != "mpegts" || !has_hevc(mpv)) return;
    for (const auto& [option, value] : {std::pair{"file-local-options/hr-seek", "yes"},
                                        {"file-local-options/hr-seek-demuxer-offset", keyframe_gap}}) {
        const int code = mpv.set_property(option, value);
        if (code < 0) platform::log_warn("mpv", "{}: {}", option, mpv.lib().error_text(code));
    }
}

}  // namespace qv::windows
