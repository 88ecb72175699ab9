// An open media container, read by FFmpeg.
//
//     QV_TRY(auto input, open_media_input(path, std::make_shared<ReadGuard>(ReadLimits{.deadline = 15s})));
//     const AVStream* video = input.best_stream(AVMEDIA_TYPE_VIDEO);
//     QV_TRY(const AVPacket* packet, input.read_packet());
//
// Everything blocks. One thread at a time uses an input. Times are in seconds.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/result.h"
#include "src/media/decode/input_stream.h"
#include "src/media/decode/libav.h"
#include "src/media/decode/read_guard.h"

namespace qv::media {

// In MPEG-TS films on disk, and in HEVC links. Their keyframes have to be searched for, which reads a few
// seconds of the film.
enum class SeekTo : bool { any_packet, keyframe };

class MediaInput {
public:
    struct State;
    explicit MediaInput(std::unique_ptr<State> state);  // see open_media_input
    MediaInput(MediaInput&&) noexcept;
    MediaInput& operator=(MediaInput&&) noexcept;
    ~MediaInput();

    AVFormatContext& context() const;
    std::span<AVStream* const> streams() const;
    // Null when there is none of the type.
    AVStream* best_stream(AVMediaType type) const;
    double duration() const;    // 0 when unknown
    double start_time() const;  // 0 when unknown
    // The timestamp at which mpv's clock begins; in Matroska films up to a frame off.
    double clock_start() const;
    // The same without that limit. May read a packet, so a seek is to follow.
    double read_clock_start();
    bool is_from_network() const;
    ReadGuard& guard() const;

    // Reads ahead to learn what the header does not say of the streams. Fails with FFmpeg's bare words.
    Result<> probe_streams();

    // Goes to the last seek point at or before a time, or failing that to the first; start times are not
    // added. Fails with "seek: …".
    Result<> seek(double time, SeekTo target = SeekTo::any_packet);

    // The next packet of any stream, valid until the next call; null at the end. Fails with FFmpeg's bare
    // words.
    Result<const AVPacket*> read_packet();

    // Fails when a read of the film's bytes has failed since the last seek began, and not by the guard. To
    // packets that may look like the film's end.
    Result<> check_reads() const;

private:
    std::unique_ptr<State> state_;
};

// What a network address may lead to, as lists of FFmpeg's names. Null is the usual: all network protocols,
// and every format.
struct AddressRules {
    const char* protocols = nullptr;
    const char* formats = nullptr;
};

// Opens a file or a network address and reads the container's header alone. A file, whatever its name or
// content, reaches no network (see local_playlist.h), and an address opens no file. Fails with "open: …" (see
// av_error for the kind).
Result<MediaInput> open_media_header(const std::string& source,
                                     std::shared_ptr<ReadGuard> guard = std::make_shared<ReadGuard>(),
                                     const AddressRules& rules = {});

// The same, and probes the streams.
Result<MediaInput> open_media_input(const std::string& source,
                                    std::shared_ptr<ReadGuard> guard = std::make_shared<ReadGuard>(),
                                    const AddressRules& rules = {});

// Opens and probes bytes of the caller's own. `name` helps to guess the format, and nested addresses are
// relative to it. Fails with "open: …" or "probe: …".
Result<MediaInput> open_media_input(std::unique_ptr<InputStream> stream, const std::string& name,
                                    std::shared_ptr<ReadGuard> guard);

// A timestamp of a stream in seconds; nothing for AV_NOPTS_VALUE.
std::optional<double> stream_time(const AVStream& stream, std::int64_t timestamp);
double stream_start_time(const AVStream& stream);  // 0 when unknown
// How a picture is turned or mirrored to be shown (ISO/IEC 14496-12); nothing where it is shown as it is.
std::optional<std::array<std::int32_t, 9>> display_matrix(const AVStream& stream);
// When a packet is shown, or failing that decoded.
std::optional<double> packet_time(const AVStream& stream, const AVPacket& packet);

// How often a picture of the stream is to be turned clockwise by 90 degrees to stand upright: 0 to 3.
int quarter_turns(const AVStream& stream);

// Opens the decoder of a stream with so many frame threads. Fails with "decoder: …", or with
// `parameters_step` in front when the stream's parameters are refused.
Result<AvPtr<AVCodecContext>> open_decoder(const AVStream& stream, int threads, std::string parameters_step);

}  // namespace qv::media
