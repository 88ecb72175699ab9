#include "src/media/credits/picture_scan.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "src/media/decode/scaler.h"

namespace qv::media {
namespace {

// In seconds.
constexpr double first_position_before_end = 1;
constexpr double max_scanned_length = 720;
constexpr double step = 3;
constexpr double max_keyframe_gap = 30;
constexpr double same_frame_tolerance = 0.01;

constexpr std::size_t max_samples = 300;
constexpr ImageSize measured_size{320, 180};

// Null at the end, after a failure and once the guard has stopped the input.
const AVPacket* next_keyframe(MediaInput& input, const AVStream& video) {
    while (true) {
        const AVPacket* packet = input.read_packet().value_or(nullptr);
        if (!packet || input.guard().should_stop()) return nullptr;
        if (packet->stream_index == video.index && (packet->flags & AV_PKT_FLAG_KEY) != 0) return packet;
    }
}

class KeyframeJudge {
public:
    explicit KeyframeJudge(AvPtr<AVCodecContext> decoder) : decoder_(std::move(decoder)) {}

    // Whether it looks like credits. Nothing for one that does not decode, or differs in format from the
    // first.
    Result<std::optional<bool>> judge(const AVPacket& keyframe) {
        libav().avcodec_flush_buffers(decoder_.get());
        libav().avcodec_send_packet(decoder_.get(), &keyframe);
        libav().avcodec_send_packet(decoder_.get(), nullptr);
        if (libav().avcodec_receive_frame(decoder_.get(), frame_.get()) < 0) return std::nullopt;
        if (!scaler_) {
            QV_TRY(scaler_, Scaler::make(*frame_, measured_size, AV_PIX_FMT_GRAY8, SWS_AREA));
        }
        const AVFrame* grey = scaler_->scale(*frame_).value_or(nullptr);
        if (!grey) return std::nullopt;
        LumaHistogram histogram{};
        for (std::ptrdiff_t y = 0; y < grey->height; ++y) {
            for (const std::uint8_t luma :
                 std::span(grey->data[0] + y * grey->linesize[0], measured_size.width)) {
                ++histogram[luma];
            }
        }
        return looks_like_credits(histogram);
    }

private:
    AvPtr<AVCodecContext> decoder_;
    AvPtr<AVFrame> frame_ = make_frame();
    std::optional<Scaler> scaler_;
};

}  // namespace

Result<std::vector<DarkSample>> scan_last_pictures(MediaInput& input) {
    const AVStream* video = input.best_stream(AVMEDIA_TYPE_VIDEO);
    if (!video) return fail("no video");
    QV_TRY(auto decoder, open_decoder(*video, /*threads=*/1, "codec"));
    KeyframeJudge judge(std::move(decoder));

    std::vector<DarkSample> samples;
    const double duration = input.duration();
    const double floor = std::max(duration - max_scanned_length, 0.0);
    for (double position = duration - first_position_before_end;
         position > floor && samples.size() < max_samples && !input.guard().should_stop(); position -= step) {
        if (!input.seek(input.clock_start() + position)) continue;
        const AVPacket* keyframe = next_keyframe(input, *video);
        // MPEG-TS films are not searched for keyframes, which takes up to three times as long on a slow disk.
        // So the seek may have led behind the last.
        if (!keyframe && samples.empty() && position > duration - max_keyframe_gap) continue;
        if (!keyframe) break;
        const double time = packet_time(*video, *keyframe).value_or(0) - input.clock_start();
        position = std::min(position, time);  // never forwards, where a seek lands late
        if (!samples.empty() && time >= samples.back().time - same_frame_tolerance) continue;
        QV_TRY(const auto dark, judge.judge(*keyframe));
        if (!dark) continue;
        samples.push_back({time, *dark});
        if (find_dark_run(samples, duration).final) break;
    }
    return samples;
}

}  // namespace qv::media
