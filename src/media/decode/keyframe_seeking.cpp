#include "src/media/decode/keyframe_seeking.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <optional>
#include <span>
#include <string_view>

#include "src/media/decode/media_input.h"

namespace qv::media {

namespace {

constexpr int longest_gap = 16;  // between keyframes, in seconds
constexpr double time_tolerance = 0.001;
constexpr double any_time = std::numeric_limits<double>::infinity();

struct Film {
    AVFormatContext& context;
    const AVStream& picture;

    // In bytes. Where recordings are joined and the clock jumps between them, FFmpeg takes the film for
    // longer than it is, and for smaller.
    std::int64_t second() const {
        constexpr std::int64_t least = 1 << 20;
        return std::max<std::int64_t>(context.bit_rate / 8, least);
    }
    int go_to(std::int64_t place) const {
        return libav().av_seek_frame(&context, -1, place, AVSEEK_FLAG_BYTE);
    }
    // On Blu-ray each packet of 188 bytes has a clock in front, and FFmpeg takes it for the packet if it
    // finds a packet's first byte in it.
    int go_to_packet(std::int64_t place) const {
        constexpr int first_byte = 0x47;
        constexpr int clock = 4;
        constexpr int next = clock + 188 + clock;
        std::array<unsigned char, next + 1> bytes{};
        libav().avio_seek(context.pb, place, SEEK_SET);
        libav().avio_read(context.pb, bytes.data(), static_cast<int>(bytes.size()));
        const bool has_clock = bytes[clock] == first_byte && bytes[next] == first_byte;
        return go_to(has_clock ? place + clock : place);
    }
};

const AVStream* find_picture(const AVFormatContext& film) {
    const std::span streams(film.streams, film.nb_streams);
    const auto found = std::ranges::find_if(streams, [](const AVStream* stream) {
        return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO && stream->discard < AVDISCARD_ALL;
    });
    return found == streams.end() ? nullptr : *found;
}

// The search reads up to twice as much as lies between two keyframes, and the player then reads that again.
// Over a network this takes longer than a jump to the next keyframe, which only HEVC cannot do without grey.
bool is_worth_a_search(const AVFormatContext& film, const AVStream& picture) {
    std::string_view address = film.url != nullptr ? film.url : "";
    if (address.starts_with("slice://"))
        address.remove_prefix(address.find('@') + 1);  // a part of a file or link
    const bool is_link = address.contains("://");
    return !is_link || picture.codecpar->codec_id == AV_CODEC_ID_HEVC;
}

enum class Wanted : bool { first, last };

// Of the keyframes between two places that are shown no later than `latest`, the place of one.
std::optional<std::int64_t> find_keyframe(const Film& film, Wanted wanted, std::int64_t begin,
                                          std::int64_t end, double latest = any_time) {
    std::optional<std::int64_t> found;
    if (film.go_to(begin) < 0) return found;
    const auto packet = make_packet();
    for (; libav().av_read_frame(&film.context, packet.get()) >= 0; libav().av_packet_unref(packet.get())) {
        const bool is_picture = packet->stream_index == film.picture.index;
        // A frame is complete only after the sound beside it.
        if (packet->pos > (is_picture ? end : end + longest_gap * film.second())) break;
        const bool is_keyframe = is_picture && (packet->flags & AV_PKT_FLAG_KEY) != 0;
        if (!is_keyframe || packet->pos < begin) continue;  // or its place is unknown
        if (packet_time(film.picture, *packet).value_or(0) > latest) break;
        found = packet->pos;
        if (wanted == Wanted::first) break;
    }
    return found;
}

std::optional<std::int64_t> find_last_keyframe(const Film& film, std::int64_t place, double latest) {
    std::int64_t end = place;
    for (int seconds = 1; seconds <= longest_gap && end > 0; seconds *= 2) {
        const std::int64_t begin = std::max<std::int64_t>(place - seconds * film.second(), 0);
        if (const auto found = find_keyframe(film, Wanted::last, begin, end, latest)) return found;
        end = begin;
    }
    if (end > 0) return std::nullopt;
    constexpr double first_picture_delay = 0.5;  // behind the film's start, at most
    return find_keyframe(film, Wanted::first, 0, longest_gap * film.second(), latest + first_picture_delay);
}

}  // namespace

int seek_keyframe(AVFormatContext* context, int stream, std::int64_t timestamp, int flags) {
    const int code = libav().av_seek_frame(context, stream, timestamp, flags);
    const AVStream* picture = find_picture(*context);
    if (code < 0 || stream >= 0 || !picture || !is_worth_a_search(*context, *picture)) return code;
    const Film film{*context, *picture};
    const std::int64_t place = libav().avio_seek(context->pb, 0, SEEK_CUR);
    std::optional<std::int64_t> keyframe;
    if ((flags & AVSEEK_FLAG_BACKWARD) != 0) {
        const bool is_time = (flags & AVSEEK_FLAG_BYTE) == 0;
        const double time = static_cast<double>(timestamp) / AV_TIME_BASE + time_tolerance;
        keyframe = find_last_keyframe(film, place, is_time ? time : any_time);
    } else {
        keyframe = find_keyframe(film, Wanted::first, place, place + longest_gap * film.second());
        if (!keyframe && context->pb->eof_reached != 0) return code;
    }
    return film.go_to_packet(keyframe.value_or(place));
}

}  // namespace qv::media
