// mpv would also log what FFmpeg says of the player's own work, such as thumbnails of private films.
#include <atomic>
#include <cstdarg>

#include "src/media/decode/libav.h"
#include "src/mpv_library_calls/library_function.h"

namespace {

using namespace qv;

using LogCallback = void (*)(void* context, int level, const char* format, va_list values);
std::atomic<LogCallback> mpvs_log;

void log_for_mpv(void* context, int level, const char* format, va_list values) {
    if (!media::is_ffmpeg_kept_from_mpv_log()) mpvs_log.load()(context, level, format, values);
}

}  // namespace

extern "C" {
void av_log_set_callback(LogCallback log) {
    static const auto set = library_function<decltype(::av_log_set_callback)>("av_log_set_callback");
    mpvs_log = log;
    set(log_for_mpv);
}
}
