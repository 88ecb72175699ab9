#include "src/media/probes/media_tags.h"

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "src/media/decode/media_input.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

std::optional<std::string> read_media_tag(const AVDictionary* metadata, const char* key) {
    const AVDictionaryEntry* entry = libav().av_dict_get(metadata, key, nullptr, 0);
    if (!entry) return std::nullopt;
    std::string text(trim(lossy_utf8(entry->value)));
    if (text.empty()) return std::nullopt;
    return text;
}

// Ogg keeps its tags with the stream.
std::optional<std::string> read_audio_tag(const MediaInput& input, const char* key) {
    if (auto tag = read_media_tag(input.context().metadata, key)) return tag;
    for (const AVStream* stream : input.streams()) {
        if (stream->codecpar->codec_type != AVMEDIA_TYPE_AUDIO) continue;
        if (auto tag = read_media_tag(stream->metadata, key)) return tag;
    }
    return std::nullopt;
}

// "03/12" is 3.
std::optional<std::uint32_t> read_number_tag(const MediaInput& input, const char* key) {
    const std::string text = read_audio_tag(input, key).value_or("");
    return parse_number<std::uint32_t>(
        std::string_view(text.begin(), std::ranges::find_if_not(text, is_ascii_digit)));
}

std::optional<ImageSize> display_shape(const AVStream& stream) {
    const auto is_known = [](AVRational ratio) { return ratio.num > 0 && ratio.den > 0; };
    const AVRational aspect = is_known(stream.sample_aspect_ratio) ? stream.sample_aspect_ratio
                                                                   : stream.codecpar->sample_aspect_ratio;
    std::int64_t width = stream.codecpar->width;
    std::int64_t height = stream.codecpar->height;
    if (is_known(aspect) && aspect.num > aspect.den) width = width * aspect.num / aspect.den;
    if (is_known(aspect) && aspect.num < aspect.den) height = height * aspect.den / aspect.num;
    if (!std::in_range<std::uint32_t>(std::max(width, height))) return std::nullopt;
    if (quarter_turns(stream) % 2 != 0) std::swap(width, height);
    return ImageSize{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
}

std::optional<double> known_duration(const MediaInput& input) {
    if (input.duration() > 0) return input.duration();
    for (const AVStream* stream : input.streams()) {
        if (stream->duration > 0 && stream->time_base.den > 0) return stream_time(*stream, stream->duration);
    }
    return std::nullopt;
}

Result<MediaInput> open_container(const std::string& source, const ProbeLimits& limits) {
    return with_probe_limits(source, limits,
                             [&](const auto& guard) { return open_media_header(source, guard); });
}

Result<MediaInput> open_local_container(const std::filesystem::path& file, const ProbeLimits& limits) {
    if (!lacks_url_scheme(file.native())) return fail("not a local file");
    return open_container(file, limits);
}

}  // namespace

std::optional<std::string> read_container_title(const std::string& source, const ProbeLimits& limits) {
    const auto input = open_container(source, limits);
    return input ? read_media_tag(input->context().metadata, "title") : std::nullopt;
}

std::optional<ImageSize> read_picture_shape(const std::filesystem::path& film) {
    if (film.native().contains("://") || !is_file_in_time(film, wanted_until_closing)) return std::nullopt;
    const auto input = open_media_header(film);
    if (!input) return std::nullopt;
    for (const AVStream* stream : input->streams()) {
        const AVCodecParameters& codec = *stream->codecpar;
        const bool is_cover = (stream->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0;
        if (codec.codec_type == AVMEDIA_TYPE_VIDEO && !is_cover && codec.width > 0 && codec.height > 0) {
            return display_shape(*stream);
        }
    }
    return std::nullopt;
}

std::optional<TrackNumber> read_track_number(const std::filesystem::path& song, const ProbeLimits& limits) {
    const auto input = open_local_container(song, limits);
    if (!input) return std::nullopt;
    const auto track = read_number_tag(*input, "track");
    if (!track) return std::nullopt;
    return TrackNumber{.disc = read_number_tag(*input, "disc").value_or(1), .track = *track};
}

std::optional<double> read_duration(const std::filesystem::path& file, const ProbeLimits& limits) {
    auto input = open_local_container(file, limits);
    if (!input) return std::nullopt;
    if (const auto duration = known_duration(*input)) return duration;
    return input->probe_streams() ? known_duration(*input) : std::nullopt;
}

bool lacks_url_scheme(std::string_view text) { return address_scheme(text).size() < 2; }

}  // namespace qv::media
