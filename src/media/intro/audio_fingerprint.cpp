#include "src/media/intro/audio_fingerprint.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "src/media/intro/chromaprint.h"

namespace qv::media {
namespace {

// Converts to what the fingerprinter takes, with the filter of Chromaprint's own tool.
class Resampler {
public:
    // Sound may change its format in the middle: broadcasts do where a programme begins.
    Result<> adapt_to(const AVCodecContext& decoder) {
        const Format format{decoder.sample_fmt, decoder.ch_layout.nb_channels, decoder.sample_rate};
        if (context_ && format == format_) return {};
        AVChannelLayout mono{
            .order = AV_CHANNEL_ORDER_NATIVE, .nb_channels = 1, .u = {.mask = AV_CH_LAYOUT_MONO}};
        AVChannelLayout layout = decoder.ch_layout;
        SwrContext* made = nullptr;
        QV_TRY(check_av(
            libav().swr_alloc_set_opts2(&made, &mono, AV_SAMPLE_FMT_S16, fingerprint_sample_rate, &layout,
                                        decoder.sample_fmt, decoder.sample_rate, 0, nullptr),
            "resampler"));
        AvPtr<SwrContext> context(made);
        for (const auto& [name, value] :
             {std::pair{"filter_size", "16"}, {"phase_shift", "8"}, {"cutoff", "0.8"}}) {
            QV_TRY(check_av(libav().av_opt_set(made, name, value, 0), "resampler"));
        }
        QV_TRY(check_av(libav().swr_init(made), "resampler"));
        context_ = std::move(context);
        format_ = format;
        return {};
    }

    // Valid until the next call. Empty for a frame that cannot be converted.
    std::span<const std::int16_t> convert(const AVFrame& frame) {
        if (Format{frame.format, frame.ch_layout.nb_channels, frame.sample_rate} != format_) return {};
        const int capacity = libav().swr_get_out_samples(context_.get(), frame.nb_samples);
        if (capacity <= 0) return {};
        samples_.resize(static_cast<std::size_t>(capacity));
        auto* output = reinterpret_cast<std::uint8_t*>(samples_.data());
        const int count =
            libav().swr_convert(context_.get(), &output, capacity,
                                const_cast<const std::uint8_t**>(frame.extended_data), frame.nb_samples);
        return {samples_.data(), static_cast<std::size_t>(std::max(count, 0))};
    }

private:
    struct Format {
        int sample_format = 0, channels = 0, rate = 0;
        bool operator==(const Format&) const = default;
    };

    Format format_;
    AvPtr<SwrContext> context_;
    std::vector<std::int16_t> samples_;
};

// Follows the decoded frames through a window.
class WindowClock {
public:
    WindowClock(const MediaInput& input, const AVStream& audio, SoundWindow window)
        : audio_(audio),
          clock_start_(input.clock_start()),
          start_(window == SoundWindow::opening ? 0 : input.duration() - seconds_of(window)),
          end_(window == SoundWindow::opening ? seconds_of(window) : std::numeric_limits<double>::infinity()),
          max_decoded_(2 * seconds_of(window)) {}

    double start() const { return start_; }
    double first_frame_time() const { return first_frame_time_.value_or(0); }

    // False when the frame lies past the window, or timestamps that lie have made it twice as long as it
    // should be.
    bool advance(const AVFrame& frame) {
        const auto timestamp = stream_time(audio_, frame.pts);
        const double time = timestamp ? *timestamp - clock_start_ : start_ + decoded_;
        if (frame.sample_rate != 0) decoded_ += static_cast<double>(frame.nb_samples) / frame.sample_rate;
        if (time >= end_ || decoded_ >= max_decoded_) return false;
        if (!first_frame_time_) first_frame_time_ = std::fmax(time, 0);
        return true;
    }

private:
    const AVStream& audio_;
    double clock_start_, start_, end_, max_decoded_;
    double decoded_ = 0;
    std::optional<double> first_frame_time_;
};

// Hands `use` each frame of the window. False when reading failed or was stopped.
template <class Use>
Result<bool> decode_window(MediaInput& input, const AVStream& audio, AVCodecContext& decoder,
                           WindowClock& clock, Use use) {
    const auto frame = make_frame();
    while (true) {
        const auto packet = input.read_packet();
        if (!packet || input.guard().should_stop()) return false;
        if (!*packet) return true;
        if ((*packet)->stream_index != audio.index || libav().avcodec_send_packet(&decoder, *packet) < 0)
            continue;
        while (libav().avcodec_receive_frame(&decoder, frame.get()) >= 0) {
            if (!clock.advance(*frame)) return true;
            QV_TRY(use(*frame));
        }
    }
}

}  // namespace

Result<std::optional<AudioFingerprint>> compute_audio_fingerprint(MediaInput& input, SoundWindow window) {
    const AVStream* audio = input.best_stream(AVMEDIA_TYPE_AUDIO);
    if (input.duration() < min_episode_seconds || !audio) return std::nullopt;
    QV_TRY(const auto decoder, open_decoder(*audio, /*threads=*/1, "codec"));
    Resampler resampler;
    QV_TRY(resampler.adapt_to(*decoder));
    QV_TRY(auto fingerprinter, Fingerprinter::start());
    WindowClock clock(input, *audio, window);
    if (clock.start() > 0) QV_TRY(input.seek(clock.start() + input.clock_start()));

    const auto feed = [&](const AVFrame& frame) -> Result<> {
        if (!resampler.adapt_to(*decoder)) return {};  // a damaged frame is skipped
        return fingerprinter.feed(resampler.convert(frame));
    };
    QV_TRY(const bool complete, decode_window(input, *audio, *decoder, clock, feed));
    if (!complete) return std::nullopt;
    QV_TRY(auto items, fingerprinter.finish());
    if (items.empty()) return std::nullopt;
    return AudioFingerprint{std::move(items), clock.first_frame_time()};
}

}  // namespace qv::media
