// FFmpeg's libraries, loaded at first use: they bring a hundred others along, which would delay the window.
//
//     QV_TRY(init_media_libraries());           // opening a MediaInput has done this already
//     libav().avcodec_flush_buffers(decoder);
//
// To call a further function, add its name to the list of its library.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <memory>
#include <string>

#include "base/result.h"
#include "platform/library.h"

// clang-format off
#define QV_AVUTIL_FUNCTIONS(F) \
    F(av_dict_free) F(av_dict_get) F(av_dict_parse_string) F(av_dict_set) F(av_frame_alloc) F(av_frame_free) F(av_frame_get_buffer) \
    F(av_freep) F(av_log_set_level) F(av_malloc) F(av_opt_copy) F(av_opt_serialize) F(av_opt_set) F(av_pix_fmt_desc_get) \
    F(av_strerror)
#define QV_AVCODEC_FUNCTIONS(F) \
    F(av_packet_alloc) F(av_packet_free) F(av_packet_rescale_ts) F(av_packet_unref) F(avcodec_alloc_context3) F(avcodec_find_decoder) \
    F(avcodec_flush_buffers) F(avcodec_free_context) F(avcodec_open2) F(avcodec_parameters_to_context) \
    F(avcodec_get_name) F(avcodec_receive_frame) F(avcodec_send_packet) F(av_codec_is_decoder) \
    F(av_codec_iterate)
#define QV_AVFORMAT_FUNCTIONS(F) \
    F(av_find_best_stream) F(av_read_frame) F(av_seek_frame) F(av_stream_get_side_data) F(avformat_alloc_context) \
    F(avformat_close_input) F(avformat_find_stream_info) F(avformat_open_input) F(avformat_seek_file) \
    F(avio_alloc_context) F(avio_closep) F(avio_context_free) F(avio_open2) F(avio_read) F(avio_seek) \
    F(avformat_index_get_entries_count) F(avformat_index_get_entry) F(av_guess_frame_rate) \
    F(av_demuxer_iterate) F(av_match_ext)
#define QV_SWSCALE_FUNCTIONS(F) \
    F(sws_freeContext) F(sws_getCoefficients) F(sws_getContext) F(sws_scale) F(sws_setColorspaceDetails)
#define QV_SWRESAMPLE_FUNCTIONS(F) \
    F(swr_alloc_set_opts2) F(swr_convert) F(swr_free) F(swr_get_out_samples) F(swr_init)
// clang-format on

namespace qv::media {

// The functions under their own names. Never changes once loaded, so any thread may call through it.
struct LibAv {
#define QV_DECLARE(name) decltype(&::name) name = nullptr;  // NOLINT(bugprone-macro-parentheses)
    QV_AVUTIL_FUNCTIONS(QV_DECLARE)
    QV_AVCODEC_FUNCTIONS(QV_DECLARE)
    QV_AVFORMAT_FUNCTIONS(QV_DECLARE)
    QV_SWSCALE_FUNCTIONS(QV_DECLARE)
    QV_SWRESAMPLE_FUNCTIONS(QV_DECLARE)
#undef QV_DECLARE
};

// The first call loads the libraries for good, which takes about 0.1 s; later ones return its result at once.
Result<> init_media_libraries();

// Only after init_media_libraries has succeeded.
const LibAv& libav();

// Of a DASH film's damaged list, libxml2 would print each fault on standard error, and the film's address
// with it. To be called with any library that brings it along, before that reads its first film.
void silence_xml_errors(const platform::Library& library);

// What FFmpeg says on this thread from now on is not for mpv's log, which hears of all threads: it may name a
// private film.
void keep_ffmpeg_from_mpv_log();
bool is_ffmpeg_kept_from_mpv_log();

// FFmpeg's words for one of its error codes. The kind is invalid_input where the media itself is at fault, so
// that trying again cannot help; cancelled where an interrupt callback stopped the call; else other.
Error av_error(int code);

// Fails with "step: FFmpeg's words" for a negative code.
Result<> check_av(int code, std::string step);

struct AvDeleter {
    void operator()(AVCodecContext* decoder) const;
    void operator()(AVFrame* frame) const;
    void operator()(AVPacket* packet) const;
    void operator()(SwrContext* resampler) const;
    void operator()(SwsContext* scaler) const;
};
template <class T>
using AvPtr = std::unique_ptr<T, AvDeleter>;

// Like `new`, these throw std::bad_alloc when memory has run out.
AvPtr<AVFrame> make_frame();
AvPtr<AVPacket> make_packet();

}  // namespace qv::media
