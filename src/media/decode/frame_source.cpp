#include "src/media/decode/frame_source.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "src/media/color/jpeg.h"

namespace qv::media {
namespace {

constexpr int decoder_threads = 3;
constexpr double time_tolerance = 0.0001;
constexpr double aspect_tolerance = 0.01;
constexpr double never = std::numeric_limits<double>::infinity();
constexpr int max_forward_frames = 900;
// How far ahead decoding on is preferred to seeking.
constexpr double exact_read_ahead = 1;
constexpr double sparse_read_ahead = 6;
constexpr double max_keyframe_gap = 30;  // of a link
constexpr double max_reordering = 0.25;  // by which a keyframe may be shown later than it is sought by

// Interlaced video may keep the second field in the next packet.
bool is_whole_keyframe(const AVStream& stream, const AVPacket& packet) {
    const AVFieldOrder fields = stream.codecpar->field_order;
    return (packet.flags & AV_PKT_FLAG_KEY) != 0 &&
           (fields == AV_FIELD_PROGRESSIVE || fields == AV_FIELD_UNKNOWN);
}

bool is_dolby_vision_ipt(const AVStream& stream) {
    constexpr std::size_t record_size = 9;
    constexpr std::size_t profile_offset = 2;
    std::size_t size = 0;
    const std::uint8_t* record = libav().av_stream_get_side_data(&stream, AV_PKT_DATA_DOVI_CONF, &size);
    return record && size >= record_size && (record[profile_offset] == 4 || record[profile_offset] == 5);
}

TransferKind transfer_of(const AVStream& stream, const AVCodecContext& decoder) {
    if (is_dolby_vision_ipt(stream)) return TransferKind::dolby_vision;
    if (decoder.color_trc == AVCOL_TRC_SMPTE2084) return TransferKind::pq;
    return decoder.color_trc == AVCOL_TRC_ARIB_STD_B67 ? TransferKind::hlg : TransferKind::sdr;
}

// Of a decoder or a frame. Some containers, Matroska among them, keep the aspect ratio to themselves.
template <class Video>
double display_width(const AVStream& stream, const Video& video) {
    const double width = std::max(video.width, 1);
    for (const AVRational aspect : {stream.sample_aspect_ratio, video.sample_aspect_ratio}) {
        if (aspect.num > 0 && aspect.den > 0) return width * aspect.num / aspect.den;
    }
    return width;
}

template <class Video>
double display_aspect(const AVStream& stream, const Video& video) {
    return display_width(stream, video) / std::max(video.height, 1);
}

template <class Video>
ImageSize upright_size(const AVStream& stream, const Video& video, ImageSize box) {
    const double width = display_width(stream, video);
    const double height = video.height;
    return quarter_turns(stream) % 2 == 0 ? fit_into(width, height, box) : fit_into(height, width, box);
}

RgbImage packed_rgb(const AVFrame& scaled, ImageSize size) {
    RgbImage image(size);
    for (std::size_t y = 0; y < size.height; ++y) {
        std::copy_n(scaled.data[0] + y * static_cast<std::size_t>(scaled.linesize[0]), image.stride(),
                    &image.pixels[y * image.stride()]);
    }
    return image;
}

}  // namespace

Result<FrameSource> FrameSource::open(MediaInput input, ImageSize box) {
    const AVStream* stream = input.best_stream(AVMEDIA_TYPE_VIDEO);
    if (!stream) return fail("no video stream");
    QV_TRY(auto decoder, open_decoder(*stream, decoder_threads, "codec ctx"));
    return FrameSource(std::move(input), *stream, std::move(decoder), box);
}

FrameSource::FrameSource(MediaInput input, const AVStream& stream, AvPtr<AVCodecContext> decoder,
                         ImageSize box)
    : input_(std::move(input)),
      stream_(&stream),
      clock_start_(input_.read_clock_start()),
      first_frame_time_(std::fmax(stream_start_time(stream) - clock_start_, 0)),
      decoder_(std::move(decoder)),
      quarter_turns_(quarter_turns(stream)),
      box_(box),
      picture_size_(decoder_->width > 0 ? upright_size(stream, *decoder_, box) : ImageSize()),
      picture_aspect_(display_aspect(stream, *decoder_)),
      transfer_(transfer_of(stream, *decoder_)) {}

// The stream's next packet; null at the end of the input, and where reading fails.
const AVPacket* FrameSource::read_packet() {
    while (true) {
        const auto packet = input_.read_packet();
        if (!packet) last_read_error_ = packet.error();
        if (!packet || !*packet) return nullptr;
        if ((*packet)->stream_index == stream_->index) return *packet;
    }
}

// Null is the end of the input.
Result<> FrameSource::feed_decoder(const AVPacket* packet) {
    if (packet) return check_av(libav().avcodec_send_packet(decoder_.get(), packet), "send_packet");
    drain_decoder();
    return {};
}

void FrameSource::drain_decoder() {
    libav().avcodec_send_packet(decoder_.get(), nullptr);
    input_ended_ = true;
}

// False when there are no more frames. A frame that fails to decode is passed over.
Result<bool> FrameSource::decode_next_frame() {
    while (libav().avcodec_receive_frame(decoder_.get(), scratch_.get()) < 0) {
        if (input_ended_) return false;
        QV_TRY(feed_decoder(read_packet()));
    }
    std::swap(current_, scratch_);
    const std::int64_t best_effort = current_->best_effort_timestamp;
    frame_time_ = stream_time(*stream_, best_effort != AV_NOPTS_VALUE ? best_effort : current_->pts);
    if (frame_time_) *frame_time_ -= clock_start_;
    if (picture_size_.area() == 0) {  // of a recording that was cut long before its first keyframe
        take_shape_of_frame();
        transfer_ = transfer_of(*stream_, *decoder_);
    }
    return true;
}

// Whatever stops it early leaves the frame at hand as the current one, as a film may end earlier than it
// says. Only where the film could not be read that would be a picture of some other place.
Result<> FrameSource::decode_forward_to(double time) {
    for (int count = 0; count < max_forward_frames; ++count) {
        if (!frame_time_ || *frame_time_ >= time - time_tolerance) return {};
        if (!decode_next_frame().value_or(false)) break;
    }
    auto read = input_.check_reads();
    if (!read) last_read_error_ = read.error();
    return read;
}

Result<> FrameSource::seek_and_flush_decoder(double time, SeekTo target) {
    if (auto moved = input_.seek(time + clock_start_, target); !moved) {
        last_read_error_ = moved.error();
        return moved;
    }
    libav().avcodec_flush_buffers(decoder_.get());
    input_ended_ = false;
    frame_time_.reset();
    return {};
}

// Null when none comes soon, or only after `latest`.
const AVPacket* FrameSource::read_to_keyframe(double latest) {
    for (int count = 0; count < max_forward_frames; ++count) {
        const AVPacket* packet = read_packet();
        if (!packet) return nullptr;
        const bool is_keyframe = (packet->flags & AV_PKT_FLAG_KEY) != 0;
        const double delay = packet_time(*stream_, *packet).value_or(0) - clock_start_ - latest;
        // An earlier one is to be had where an HLS playlist is inexact, but not where a server refuses seeks.
        const bool is_earliest = count == 0 && (delay <= max_reordering || delay > max_keyframe_gap);
        if (is_keyframe && is_earliest) return packet;
        if (delay > 0) return nullptr;
        if (is_keyframe) return packet;
    }
    return nullptr;
}

// Returns the packet to decode first. In MPG files, and in links to MPEG-TS films, a seek leads to any
// packet, and the decoder shows nothing before the next keyframe.
Result<const AVPacket*> FrameSource::seek_keyframe(double time, SeekTo target) {
    for (const double back_off : {0, 1, 3, 10, 30}) {
        QV_TRY(seek_and_flush_decoder(time - back_off, target));
        const bool at_start = time - first_frame_time_ < back_off;
        if (const AVPacket* keyframe = read_to_keyframe(at_start ? never : time)) return keyframe;
        if (at_start) break;
    }
    QV_TRY(seek_and_flush_decoder(time, target));
    return read_packet();  // of a film without marked keyframes
}

// A decoder returns its first frame only after several more, for its threads and for reordering. So a
// keyframe after `enough_after`, which is all that is wanted, is sent alone and drained out: a third of the
// work. In MPEG-TS films any will do then, so that the last one need not be searched for.
Result<> FrameSource::decode_first_frame(double time, double enough_after) {
    const SeekTo target = enough_after == never ? SeekTo::keyframe : SeekTo::any_packet;
    QV_TRY(const AVPacket* first, seek_keyframe(time, target));
    QV_TRY(feed_decoder(first));
    const auto shown =
        first && is_whole_keyframe(*stream_, *first) ? stream_time(*stream_, first->pts) : std::nullopt;
    const bool alone = shown && *shown - clock_start_ > enough_after;
    if (alone) drain_decoder();
    QV_TRY(const bool decoded, decode_next_frame());
    if (decoded) return {};
    if (alone)
        return decode_first_frame(time, never);  // only a recovery point, which needs the frames after it
    return fail("no frame decoded");
}

// Where a server refuses the seek or leaves out segments, FFmpeg reads on wherever it can. A time past the
// film's end is no other place, but that of a part with a clock of its own.
Result<> FrameSource::check_place(double time) const {
    const bool is_elsewhere =
        input_.is_from_network() && frame_time_ > time + max_keyframe_gap && frame_time_ <= input_.duration();
    if (is_elsewhere) return fail("the link's server refuses the seek");
    return {};
}

Result<> FrameSource::go_to_keyframe(double time) {
    return decode_first_frame(std::fmax(time, first_frame_time_), -never);
}

bool FrameSource::is_just_ahead(double time, double max_distance) const {
    return !input_ended_ && frame_time_ && time >= *frame_time_ - time_tolerance &&
           time <= *frame_time_ + max_distance;
}

Result<> FrameSource::go_to_exact(double time) {
    time = std::fmax(time, first_frame_time_);
    if (!is_just_ahead(time, exact_read_ahead)) {
        QV_TRY(decode_first_frame(time, never));
        QV_TRY(check_place(time));
    }
    return decode_forward_to(time);
}

Result<> FrameSource::go_to_near(double time, double window) {
    time = std::fmax(time, first_frame_time_);
    if (!keyframes_are_sparse_ ||
        !is_just_ahead(time, std::min(window, sparse_read_ahead) + time_tolerance)) {
        const double window_start = time - window + time_tolerance;
        QV_TRY(decode_first_frame(time, window_start));
        QV_TRY(check_place(time));
        keyframes_are_sparse_ = frame_time_.value_or(0) <= window_start;
    }
    return keyframes_are_sparse_ ? decode_forward_to(time) : Result<>();
}

void FrameSource::take_shape_of_frame() {
    picture_size_ = upright_size(*stream_, *current_, box_);
    picture_aspect_ = display_aspect(*stream_, *current_);
}

// Before the picture is turned upright.
ImageSize FrameSource::scaled_size() const {
    const ImageSize whole =
        quarter_turns_ % 2 == 0 ? picture_size_ : ImageSize{picture_size_.height, picture_size_.width};
    const double aspect = display_aspect(*stream_, *current_);
    if (std::abs(aspect / picture_aspect_ - 1) < aspect_tolerance) return whole;
    const double width = std::fmax(whole.width, whole.height * aspect);
    return fit_into(width, width / aspect, whole);
}

// To RGB for SDR; HDR keeps its signal, which the scaler knows nothing of.
Result<const AVFrame*> FrameSource::scale_frame() {
    if (!current_->data[0]) return fail("no frame decoded");
    const ImageSize size = scaled_size();
    if (!scaler_ || !scaler_->accepts(*current_) || scaler_->output_size() != size) {
        const bool sdr = transfer_ == TransferKind::sdr;
        QV_TRY(scaler_, Scaler::make(*current_, size, sdr ? AV_PIX_FMT_RGB24 : AV_PIX_FMT_YUV444P16,
                                     SWS_FAST_BILINEAR));
        if (sdr) scaler_->use_colors_of(*current_);
    }
    return scaler_->scale(*current_);
}

Result<FramePictures> FrameSource::convert_frame(WithPq with_pq) {
    // The frame at hand may lie before the wanted one, or be made of half a packet.
    if (input_.guard().verdict() == ReadVerdict::cancelled) return fail(av_error(AVERROR_EXIT));
    QV_TRY(const AVFrame* scaled, scale_frame());
    const auto encode = [&](RgbImage image) {
        return encode_rgb_jpeg(letterbox(turn(std::move(image), quarter_turns_), picture_size_));
    };
    FramePictures pictures{.time = frame_time_.value_or(0)};
    if (transfer_ == TransferKind::sdr) {
        QV_TRY(pictures.jpeg, encode(packed_rgb(*scaled, scaled_size())));
        return pictures;
    }
    const auto plane = [&](int index) { return reinterpret_cast<const std::uint16_t*>(scaled->data[index]); };
    const HdrFrame hdr{.size = scaled_size(),
                       .planes = {plane(0), plane(1), plane(2)},
                       .stride = static_cast<std::size_t>(scaled->linesize[0]) / sizeof(std::uint16_t),
                       .transfer = transfer_,
                       .bt709_primaries = current_->color_primaries == AVCOL_PRI_BT709,
                       .full_range = current_->color_range == AVCOL_RANGE_JPEG};
    QV_TRY(pictures.jpeg, encode(tone_map_to_sdr(hdr)));
    if (with_pq == WithPq::yes) {
        QV_TRY(pictures.pq_jpeg, encode(to_pq_image(hdr)));
    }
    return pictures;
}

Result<FrameSource> open_video_for_frames(const std::string& source, ReadLimits limits) {
    QV_TRY(auto input, open_media_input(source, std::make_shared<ReadGuard>(std::move(limits))));
    return FrameSource::open(std::move(input), thumbnail_box);
}

}  // namespace qv::media
