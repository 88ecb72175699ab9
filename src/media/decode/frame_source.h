// The video of an input as decoded frames, and as small JPEG pictures of them.
//
//     QV_TRY(auto source, open_video_for_frames(path));
//     QV_TRY(source.go_to_exact(12.5));
//     QV_TRY(auto pictures, source.convert_frame(WithPq::no));
//
// Everything blocks. One thread at a time uses a source. Times are seconds on mpv's clock, so a film whose
// sound begins first has its first frame later than 0.
#pragma once

#include <optional>
#include <string>

#include "base/result.h"
#include "src/media/color/hdr_conversion.h"
#include "src/media/decode/media_input.h"
#include "src/media/decode/picture.h"
#include "src/media/decode/scaler.h"

namespace qv::media {

inline constexpr ImageSize thumbnail_box{320, ImageSize::unlimited};

enum class WithPq : bool { no, yes };

class FrameSource {
public:
    // Decodes the best video stream, for pictures that fit into `box`. The decoder's threads inherit the
    // calling thread's priority.
    static Result<FrameSource> open(MediaInput input, ImageSize box);

    const MediaInput& input() const { return input_; }
    ImageSize picture_size() const { return picture_size_; }
    TransferKind transfer() const { return transfer_; }
    // The failed read or seek that ended decoding last. The end of the input is no failure.
    const std::optional<Error>& last_read_error() const { return last_read_error_; }

    // Each of these makes a frame the current one, or fails.
    // The keyframe at or before a time; of a link whose server refuses the seek any other.
    Result<> go_to_keyframe(double time);
    // The first frame at or after a time.
    Result<> go_to_exact(double time);
    // The keyframe before a time if that is less than `window` away, else the frame at that time.
    Result<> go_to_near(double time, double window);

    const AVFrame& frame() const { return *current_; }
    // A frame of another shape than the film's first gets black bars: all pictures have one size.
    Result<FramePictures> convert_frame(WithPq with_pq);
    // Pictures have the shape of the current frame from now on.
    void take_shape_of_frame();

private:
    FrameSource(MediaInput input, const AVStream& stream, AvPtr<AVCodecContext> decoder, ImageSize box);
    Result<bool> decode_next_frame();
    const AVPacket* read_packet();
    Result<> feed_decoder(const AVPacket* packet);
    void drain_decoder();
    Result<> seek_and_flush_decoder(double time, SeekTo target);
    const AVPacket* read_to_keyframe(double latest);
    Result<const AVPacket*> seek_keyframe(double time, SeekTo target);
    Result<> decode_first_frame(double time, double enough_after);
    bool is_just_ahead(double time, double max_distance) const;
    Result<> check_place(double time) const;
    Result<> decode_forward_to(double time);
    ImageSize scaled_size() const;
    Result<const AVFrame*> scale_frame();

    MediaInput input_;
    const AVStream* stream_;
    double clock_start_;
    double first_frame_time_;
    AvPtr<AVCodecContext> decoder_;
    int quarter_turns_;
    ImageSize box_;
    ImageSize picture_size_;  // empty where nothing before the first frame tells it
    double picture_aspect_;   // before it is turned upright
    TransferKind transfer_;
    AvPtr<AVFrame> current_ = make_frame();
    AvPtr<AVFrame> scratch_ = make_frame();  // a failed receive empties its frame
    std::optional<Scaler> scaler_;
    std::optional<double> frame_time_;  // nothing after a seek, and for a frame without a timestamp
    std::optional<Error> last_read_error_;
    bool input_ended_ = false;           // for the decoder, until the next seek
    bool keyframes_are_sparse_ = false;  // the last seek of go_to_near landed outside of its window
};

// For thumbnails, which have no deadline.
Result<FrameSource> open_video_for_frames(const std::string& source, ReadLimits limits = {});

}  // namespace qv::media
