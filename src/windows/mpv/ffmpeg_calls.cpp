#include "src/windows/mpv/ffmpeg_calls.h"

#include <chrono>
#include <mutex>
#include <string_view>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "src/media/decode/hls_opening.h"
#include "src/media/decode/hls_seeking.h"
#include "src/media/decode/keyframe_seeking.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

struct FfmpegCalls {
    decltype(&::avformat_open_input) open_input = nullptr;
    decltype(&::av_seek_frame) seek_frame = nullptr;
    decltype(&::av_read_frame) read_frame = nullptr;
    decltype(&::avformat_close_input) close_input = nullptr;
    bool is_known_version = false;
};
FfmpegCalls ffmpeg;

bool is_in(const AVInputFormat* format, std::string_view name) {
    return ffmpeg.is_known_version && format && format->name == name && media::init_media_libraries();
}

bool is_in(const AVFormatContext* context, std::string_view name) {
    return context && is_in(context->iformat, name);
}

// FFmpeg takes it for a live channel's end if the server refuses the playlist once.
int read_live(AVFormatContext* context, AVPacket* packet) {
    thread_local decltype(context->io_open) open = nullptr;
    thread_local bool is_refused = false;
    open = std::exchange(context->io_open, [](auto... request) {
        const int code = open(request...);
        is_refused = code < 0;
        return code;
    });
    is_refused = false;
    const auto& [must_stop, mpv] = context->interrupt_callback;  // none where a filter reads, such as "movie"
    const platform::Deadline limit = 20s;
    int code = media::read_frame(context, packet);
    while (code < 0 && is_refused && must_stop && !limit.passed() && !must_stop(mpv)) {
        for (const platform::Deadline pause = 2s; !pause.passed() && !must_stop(mpv);)
            std::this_thread::sleep_for(100ms);
        code = media::read_frame(context, packet);
    }
    context->io_open = open;
    return code < 0 && is_refused ? AVERROR_EOF : code;  // after another error mpv would read on
}

}  // namespace

void hand_on_ffmpeg_calls(const platform::Library& libmpv) {
    static std::once_flag once;  // mpv may be running
    std::call_once(once, [&] {
        media::silence_xml_errors(libmpv);
        decltype(&::avformat_version) version = nullptr;
        // One that brings its own FFmpeg along calls none of ours.
        ffmpeg.is_known_version = libmpv.bind(ffmpeg.open_input, "avformat_open_input") &&
                                  libmpv.bind(ffmpeg.seek_frame, "av_seek_frame") &&
                                  libmpv.bind(ffmpeg.read_frame, "av_read_frame") &&
                                  libmpv.bind(ffmpeg.close_input, "avformat_close_input") &&
                                  libmpv.bind(version, "avformat_version") &&
                                  AV_VERSION_MAJOR(version()) == LIBAVFORMAT_VERSION_MAJOR;
    });
}

}  // namespace qv::windows

extern "C" {

int avformat_open_input(AVFormatContext** context, const char* address, const AVInputFormat* format,
                        AVDictionary** options) {
    const auto open =
        qv::windows::is_in(format, "hls") ? qv::media::open_input : qv::windows::ffmpeg.open_input;
    return open(context, address, format, options);
}

int av_seek_frame(AVFormatContext* context, int stream, std::int64_t timestamp, int flags) {
    auto* seek = qv::windows::ffmpeg.seek_frame;
    if (qv::windows::is_in(context, "hls")) seek = qv::media::seek_frame;
    if (qv::windows::is_in(context, "mpegts")) seek = qv::media::seek_keyframe;
    return seek(context, stream, timestamp, flags);
}

int av_read_frame(AVFormatContext* context, AVPacket* packet) {
    auto* read = qv::windows::ffmpeg.read_frame;
    if (qv::windows::is_in(context, "hls"))
        read = context->duration == AV_NOPTS_VALUE ? qv::windows::read_live : qv::media::read_frame;
    return read(context, packet);
}

void avformat_close_input(AVFormatContext** context) {
    const bool closes_hls = context && qv::windows::is_in(*context, "hls");
    (closes_hls ? qv::media::close_input : qv::windows::ffmpeg.close_input)(context);
}
}
