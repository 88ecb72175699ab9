#include "src/media/decode/hls_seeking.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "platform/locked.h"
#include "src/media/decode/hls_opening.h"

namespace qv::media {

namespace {

constexpr std::string_view playlist_mark = "#EXTM3U";
constexpr std::size_t max_playlist_size = 16 << 20;

bool is_address(std::string_view line) { return !line.empty() && !line.starts_with('#'); }

std::span<AVStream* const> streams_of(const AVFormatContext& context) {
    return {context.streams, context.nb_streams};
}

bool is_wanted(const AVStream* stream) { return stream->discard < AVDISCARD_ALL; }

// FFmpeg keeps what the first segment says of itself, such as an MP4's brand. A live stream has no duration.
bool needs_reopening(const AVFormatContext& link) {
    const auto is_mp4 = [](const AVStream* stream) {
        return libav().av_dict_get(stream->metadata, "major_brand", nullptr, 0) != nullptr;
    };
    return std::string_view(link.iformat->name) == "hls" && link.duration > 0 &&
           std::ranges::any_of(streams_of(link), is_mp4);
}

// --- Opening a link anew --------------------------------------------------------------------------

struct Opening {
    const AVFormatContext& link;
    double time;        // in seconds from the start
    bool may_be_later;  // the picture to begin with; else it is one before the time
    int addresses = 0;
    bool has_list = false;
};
thread_local Opening* current_opening = nullptr;  // FFmpeg's callback gets nothing of ours

// Has FFmpeg read this text from an address that has been read to its end. Without memory it finds nothing
// there.
void replace_text(AVIOContext& io, std::string_view text) {
    auto* buffer = static_cast<std::uint8_t*>(libav().av_malloc(text.size()));
    if (!buffer) return;
    std::memcpy(buffer, text.data(), text.size());
    libav().av_freep(&io.buffer);
    io.buffer = io.buf_ptr = buffer;
    io.buf_end = buffer + text.size();
    io.buffer_size = static_cast<int>(text.size());
    io.pos = io.buffer_size;
    io.eof_reached = 0;
}

// FFmpeg asks for the link, for each playlist if that is a list of them, and then for segments.
int open_address(AVFormatContext* context, AVIOContext** opened, const char* address, int flags,
                 AVDictionary** options) noexcept {
    Opening& opening = *current_opening;
    const int playlist = opening.addresses++ - (opening.has_list ? 1 : 0);
    auto streams = streams_of(opening.link) |
                   std::views::filter([&](const AVStream* stream) { return stream->id == playlist; });
    // Those that nobody watches would take most of the time.
    if (opening.has_list && !streams.empty() && std::ranges::none_of(streams, is_wanted))
        return AVERROR(ENOENT);
    if (const int code = opening.link.io_open(context, opened, address, flags, options); code < 0)
        return code;

    std::string text;
    const auto read_up_to = [&](std::size_t size) {
        text.resize_and_overwrite(size, [&, read = text.size()](char* data, std::size_t) {
            auto* place = reinterpret_cast<std::uint8_t*>(data + read);
            const int count = libav().avio_read(*opened, place, static_cast<int>(size - read));
            return read + static_cast<std::size_t>(std::max(count, 0));
        });
    };
    read_up_to(1);  // more may come in pieces, and then FFmpeg could not go back without asking again
    if (text == "#") read_up_to(playlist_mark.size());
    if (text != playlist_mark) {
        libav().avio_seek(*opened, 0, SEEK_SET);
        return 0;
    }
    read_up_to(max_playlist_size);
    const bool has_segments = text.contains("#EXTINF:");
    if (opening.has_list && streams.empty()) {  // it was missing or empty when the link was opened
        opening.link.io_close(context, std::exchange(*opened, nullptr));
        return AVERROR(ENOENT);
    }
    if (opening.addresses == 1) opening.has_list = !has_segments;
    const auto is_video = [](const AVStream* stream) {
        return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
    };
    // The sound of a film begins earlier, to be there with the first picture.
    const bool is_sound_of_film =
        std::ranges::none_of(streams, is_video) && std::ranges::any_of(streams_of(opening.link), is_video);
    const int further = is_sound_of_film ? -1 : opening.may_be_later ? 1 : 0;
    replace_text(**opened, begin_playlist_at(text, opening.time, further));
    return 0;
}

// What a seek has opened.
struct Reopened {
    Reopened() = default;
    ~Reopened() { libav().avformat_close_input(&context); }
    Reopened(const Reopened&) = delete;
    Reopened& operator=(const Reopened&) = delete;

    AVFormatContext* context = nullptr;
    std::int64_t timestamp = 0;  // where it has been read to
    std::vector<int> streams;    // for each of its streams, the link's
    std::vector<bool> wanted;    // for each of the link's
};

// For good: a core that is left behind may still read when the program ends.
auto& reopened_links = *new platform::Locked<std::map<const AVFormatContext*, std::shared_ptr<Reopened>>>;

std::shared_ptr<Reopened> find_reopened(const AVFormatContext* link) {
    return reopened_links.with([&](const auto& links) {
        const auto found = links.find(link);
        return found == links.end() ? nullptr : found->second;
    });
}

AVDictionary* options_of(const AVFormatContext& link) {
    AVDictionary* options = nullptr;
    char* chosen = nullptr;
    libav().av_opt_serialize(link.priv_data, 0, AV_OPT_SERIALIZE_SKIP_DEFAULTS, &chosen, '=', ',');
    libav().av_dict_parse_string(&options, chosen, "=", ",", 0);
    libav().av_freep(&chosen);
    return options;
}

int open_anew(AVFormatContext& link, Opening opening, AVFormatContext*& context) {
    context = libav().avformat_alloc_context();
    if (!context) return AVERROR(ENOMEM);
    libav().av_opt_copy(context, &link);
    context->opaque = link.opaque;
    context->interrupt_callback = link.interrupt_callback;
    context->io_open = open_address;
    context->io_close = link.io_close;
    AVDictionary* options = options_of(link);
    // Else it would not ask for every playlist, and for segments in advance.
    for (const char* option : {"http_persistent", "http_multiple"})
        libav().av_dict_set(&options, option, "0", 0);
    AVDictionary* no_options = nullptr;
    current_opening = &opening;
    int code = open_address(&link, &context->pb, link.url, AVIO_FLAG_READ, &no_options);
    AVIOContext* const text = context->pb;
    if (code >= 0) code = open_input(&context, link.url, link.iformat, &options);
    current_opening = nullptr;
    libav().av_dict_free(&no_options);
    libav().av_dict_free(&options);
    // FFmpeg would close it without a word to mpv, which goes on counting what it reads.
    if (text) link.io_close(&link, text);
    if (code < 0) return code;
    context->pb = nullptr;
    context->flags &= ~AVFMT_FLAG_CUSTOM_IO;
    context->io_open = link.io_open;
    return libav().av_opt_copy(context->priv_data, link.priv_data);
}

int reopen(AVFormatContext& link, std::int64_t timestamp, bool may_be_later) {
    const std::int64_t start = link.start_time == AV_NOPTS_VALUE ? 0 : link.start_time;
    const double time = (static_cast<double>(timestamp) - static_cast<double>(start)) / AV_TIME_BASE;
    auto reopened = std::make_shared<Reopened>();
    if (const int code = open_anew(link, {link, time, may_be_later}, reopened->context); code < 0)
        return code;
    reopened->timestamp = timestamp;
    const auto streams = streams_of(link);
    for (const AVStream* stream : streams) reopened->wanted.push_back(is_wanted(stream));
    auto next = streams.begin();
    for (const AVStream* stream : streams_of(*reopened->context)) {
        next =
            std::find_if(next, streams.end(), [&](const AVStream* other) { return other->id == stream->id; });
        if (next == streams.end()) return AVERROR_INVALIDDATA;  // the link is not what it was
        reopened->streams.push_back((*next++)->index);
    }
    reopened_links.with([&](auto& links) { std::swap(links[&link], reopened); });
    // What the link itself has begun to load would go on taking its share of the connection; a seek ends it.
    if (!reopened) libav().av_seek_frame(&link, -1, timestamp, AVSEEK_FLAG_BACKWARD);
    return 0;
}

// Whether a stream is wanted that was not when the link was opened or last read, and so may be missing.
bool is_further_stream_wanted(const AVFormatContext& link, Reopened& reopened) {
    bool is_further = false;
    for (std::size_t i = 0; i < reopened.wanted.size(); ++i) {
        const bool wanted = is_wanted(link.streams[i]);
        is_further |= wanted && !reopened.wanted[i];
        reopened.wanted[i] = wanted;
    }
    return is_further;
}

}  // namespace

int seek_frame(AVFormatContext* context, int stream, std::int64_t timestamp, int flags) {
    if (stream >= 0 || (flags & AVSEEK_FLAG_BYTE) != 0 || !needs_reopening(*context))
        return libav().av_seek_frame(context, stream, timestamp, flags);
    return reopen(*context, timestamp, (flags & AVSEEK_FLAG_BACKWARD) == 0);
}

int read_frame(AVFormatContext* context, AVPacket* packet) {
    auto reopened = find_reopened(context);
    if (!reopened) return libav().av_read_frame(context, packet);
    // mpv seeks when a track is switched on, but not right after another seek.
    if (is_further_stream_wanted(*context, *reopened) && reopen(*context, reopened->timestamp, false) >= 0)
        reopened = find_reopened(context);
    for (std::size_t i = 0; i < reopened->streams.size(); ++i)
        reopened->context->streams[i]->discard = context->streams[reopened->streams[i]]->discard;
    do {
        libav().av_packet_unref(packet);
        if (const int code = libav().av_read_frame(reopened->context, packet); code < 0) return code;
    } while (packet->stream_index >= std::ssize(reopened->streams));  // one that the link does not have
    const AVRational time_base = reopened->context->streams[packet->stream_index]->time_base;
    packet->stream_index = reopened->streams[packet->stream_index];
    const AVStream& stream = *context->streams[packet->stream_index];
    libav().av_packet_rescale_ts(packet, time_base, stream.time_base);
    if (packet->dts != AV_NOPTS_VALUE)
        reopened->timestamp = to_integer<std::int64_t>(static_cast<double>(packet->dts) *
                                                       av_q2d(stream.time_base) * AV_TIME_BASE);
    return 0;
}

void close_input(AVFormatContext** context) {
    if (context && *context) {
        std::shared_ptr<Reopened> reopened;
        reopened_links.with([&](auto& links) {
            if (auto found = links.extract(*context)) reopened = std::move(found.mapped());
        });
    }
    libav().avformat_close_input(context);
}

std::string begin_playlist_at(std::string_view playlist, double time, int further) {
    constexpr std::string_view number_tag = "#EXT-X-MEDIA-SEQUENCE:";
    std::uint64_t first_number = 0;
    int segments = 0;
    int ended = 0;
    double end = 0;
    bool is_segment = false;
    for (std::string_view rest = playlist; !rest.empty();) {
        std::string_view line = take_line(rest);
        if (take_prefix(line, number_tag)) {
            first_number = parse_number<std::uint64_t>(line).value_or(0);
        } else if (take_prefix(line, "#EXTINF:")) {
            std::string_view duration = take_until(line, ',');
            end += parse_decimal(take_word(duration)).value_or(0);
            is_segment = true;
        } else if (is_segment && is_address(line)) {  // the last one's may have been cut off
            is_segment = false;
            ++segments;
            if (end <= time) ended = segments;
        }
    }
    if (segments == 0) return std::string(playlist);
    int left_out = std::clamp(ended + further, 0, segments - 1);

    // A segment's key may depend on its number, and its range on the one before.
    std::string text = fmt::format("{}\n{}{}\n", playlist_mark, number_tag, first_number + left_out);
    std::uint64_t range_end = 0;
    while (!playlist.empty()) {
        const std::string_view line = take_line(playlist);
        if (line == playlist_mark || line.starts_with(number_tag)) continue;
        std::string range_begin;
        std::string_view range = line;
        const bool is_range = take_prefix(range, "#EXT-X-BYTERANGE:");
        if (is_range) {
            if (!range.contains('@')) range_begin = fmt::format("@{}", range_end);
            const auto length = parse_number<std::uint64_t>(take_until(range, '@')).value_or(0);
            range_end = parse_number<std::uint64_t>(range).value_or(range_end) + length;
        }
        if (left_out == 0 || !(is_range || is_address(line) || line.starts_with("#EXTINF:")))
            text.append(line).append(range_begin).push_back('\n');
        else if (is_address(line))
            --left_out;
    }
    return text;
}

}  // namespace qv::media
