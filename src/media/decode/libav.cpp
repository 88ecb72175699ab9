#include "src/media/decode/libav.h"

#include <fmt/core.h>

#include <array>
#include <new>
#include <type_traits>

#include "base/assert.h"

namespace qv::media {
namespace {

thread_local bool is_kept_from_mpv_log = false;

// Has the signature of libxml2's printing functions.
void print_nothing(void* /*context*/, const char* /*format*/, ...) {}  // NOLINT(cert-dcl50-cpp)

// Loads the version whose headers this program was compiled with, and lets `bind` look its functions up.
template <class Bind>
Result<> load_library(std::string_view name, int major_version, Bind bind) {
    QV_TRY(auto library, platform::Library::load(fmt::format("lib{}.so.{}", name, major_version)));
    silence_xml_errors(library);
    Result<> bound;
    bind([&](auto& slot, const char* function_name) {
        if (bound) bound = library.bind(slot, function_name);
    });
    return bound;
}

Result<LibAv> load_libav() {
    LibAv lib;
#define QV_BIND(name) find(lib.name, #name);
    QV_TRY(load_library("avutil", LIBAVUTIL_VERSION_MAJOR, [&](auto find) { QV_AVUTIL_FUNCTIONS(QV_BIND) }));
    QV_TRY(
        load_library("avcodec", LIBAVCODEC_VERSION_MAJOR, [&](auto find) { QV_AVCODEC_FUNCTIONS(QV_BIND) }));
    QV_TRY(load_library("avformat", LIBAVFORMAT_VERSION_MAJOR,
                        [&](auto find) { QV_AVFORMAT_FUNCTIONS(QV_BIND) }));
    QV_TRY(
        load_library("swscale", LIBSWSCALE_VERSION_MAJOR, [&](auto find) { QV_SWSCALE_FUNCTIONS(QV_BIND) }));
    QV_TRY(load_library("swresample", LIBSWRESAMPLE_VERSION_MAJOR,
                        [&](auto find) { QV_SWRESAMPLE_FUNCTIONS(QV_BIND) }));
#undef QV_BIND
    // Its messages may name a private film, and a damaged one makes thousands. Failures arrive as codes.
    lib.av_log_set_level(AV_LOG_QUIET);
    return lib;
}

const Result<LibAv>& loaded_libav() {
    static const auto& loaded = *new auto(with_context(load_libav(), "FFmpeg could not be loaded"));
    return loaded;
}

ErrorKind kind_of(int code) {
    switch (code) {
        case AVERROR_INVALIDDATA:
        case AVERROR_PATCHWELCOME:
        case AVERROR_DECODER_NOT_FOUND:
        case AVERROR_DEMUXER_NOT_FOUND:
        case AVERROR_STREAM_NOT_FOUND: return ErrorKind::invalid_input;
        case AVERROR_EXIT: return ErrorKind::cancelled;
        default: return ErrorKind::other;
    }
}

template <class T>
AvPtr<T> own(T* allocated) {
    if (!allocated) throw std::bad_alloc();
    return AvPtr<T>(allocated);
}

}  // namespace

Result<> init_media_libraries() {
    if (!loaded_libav()) return fail(loaded_libav().error());
    return {};
}

const LibAv& libav() {
    QV_ASSERT(loaded_libav().has_value());
    return *loaded_libav();
}

void keep_ffmpeg_from_mpv_log() { is_kept_from_mpv_log = true; }
bool is_ffmpeg_kept_from_mpv_log() { return is_kept_from_mpv_log; }

void silence_xml_errors(const platform::Library& library) {
    void (*set_print)(void* context, decltype(&print_nothing) print) = nullptr;
    // For this thread and for those to come. An FFmpeg without DASH brings neither.
    for (const char* name : {"xmlSetGenericErrorFunc", "xmlThrDefSetGenericErrorFunc"})
        if (library.bind(set_print, name)) set_print(nullptr, print_nothing);
}

Error av_error(int code) {
    std::array<char, AV_ERROR_MAX_STRING_SIZE> text{};
    const bool known = libav().av_strerror(code, text.data(), text.size()) >= 0;
    return Error(known ? text.data() : "Unknown error", kind_of(code));
}

Result<> check_av(int code, std::string step) {
    if (code < 0) return fail(av_error(code).with_context(std::move(step)));
    return {};
}

void AvDeleter::operator()(AVCodecContext* decoder) const { libav().avcodec_free_context(&decoder); }
void AvDeleter::operator()(AVFrame* frame) const { libav().av_frame_free(&frame); }
void AvDeleter::operator()(AVPacket* packet) const { libav().av_packet_free(&packet); }
void AvDeleter::operator()(SwrContext* resampler) const { libav().swr_free(&resampler); }
void AvDeleter::operator()(SwsContext* scaler) const { libav().sws_freeContext(scaler); }

AvPtr<AVFrame> make_frame() { return own(libav().av_frame_alloc()); }
AvPtr<AVPacket> make_packet() { return own(libav().av_packet_alloc()); }

}  // namespace qv::media
