#include "src/cast/convert/prepare_arguments.h"

#include <fmt/core.h>

#include <algorithm>
#include <span>

#include "base/text.h"

namespace qv::cast {

using media::append;

namespace {

constexpr std::int64_t max_eac3_channels = 6;

// The source is input 0; each other file of a track follows once.
class Inputs {
public:
    explicit Inputs(const std::string& source, std::span<const TrackSource> audio = {},
                    std::span<const TrackSource> subs = {})
        : files_{source} {
        for (const auto tracks : {audio, subs}) {
            for (const TrackSource& track : tracks) {
                if (track.file && std::ranges::count(files_, *track.file) == 0) files_.push_back(*track.file);
            }
        }
    }

    // What every command begins with.
    FfmpegArguments arguments() const {
        FfmpegArguments arguments{"-y",       "-hide_banner", "-loglevel", "error",
                                  "-nostats", "-progress",    "pipe:1"};
        for (const std::string& file : files_) {
            if (file.ends_with(".srt")) append(arguments, {"-f", "srt"});  // else it may not be empty
            append(arguments, {"-i", local_file(file)});
        }
        return arguments;
    }

    FfmpegArguments map(const TrackSource& track, char kind) const {
        const auto input = track.file ? std::ranges::find(files_, *track.file) - files_.begin() : 0;
        return {"-map", fmt::format("{}:{}:{}", input, kind, track.index)};
    }

private:
    std::vector<std::string> files_;
};

// A film without sound is fine as long as the first track is asked for.
FfmpegArguments picture_and_sound(const PrepareArgs& args) {
    FfmpegArguments arguments = Inputs(args.path).arguments();
    const std::string sound = args.audio_index <= 0 ? "0:a:0?" : fmt::format("0:a:{}", args.audio_index);
    append(arguments, {"-map", "0:v:0", "-map", sound, "-c:v", "copy"});
    return arguments;
}

// `stream` is "" for all sound tracks of the output, or ":N" for one.
FfmpegArguments sound_codec(bool transcode, std::int64_t channels, const std::string& stream = "") {
    if (!transcode) return {"-c:a" + stream, "copy"};
    FfmpegArguments arguments{"-c:a" + stream, "eac3", "-b:a" + stream, "640k"};
    if (channels > max_eac3_channels) append(arguments, {stream.empty() ? "-ac" : "-ac:a" + stream, "6"});
    return arguments;
}

FfmpegArguments hevc_tag(bool wanted) {
    return wanted ? FfmpegArguments{"-tag:v", "hvc1"} : FfmpegArguments();
}

FfmpegArguments container(const std::string& muxer) {
    return muxer == "mp4" ? FfmpegArguments{"-movflags", "+faststart", "-f", muxer}
                          : FfmpegArguments{"-f", muxer};
}

std::string muxer_of(const SoundOut& sound) { return sound.ext == "m4a" ? "mp4" : sound.ext; }

Result<FfmpegArguments> sound_copy_arguments(const PrepareArgs& args, const SoundOut& sound) {
    if (!is_one_of(sound.ext, "m4a", "flac", "mp3", "ogg", "wav"))
        return fail("no sound copy in ." + sound.ext);
    const bool fits = sound.codec == "copy" || (sound.codec == "flac" && sound.ext == "flac") ||
                      (is_one_of(sound.codec, "aac", "alac") && sound.ext == "m4a");
    if (!fits) return fail(fmt::format("no {} sound copy in .{}", sound.codec, sound.ext));

    FfmpegArguments arguments = Inputs(args.path).arguments();
    append(arguments, {"-map", fmt::format("0:a:{}", std::max<std::int64_t>(args.audio_index, 0))});
    append(arguments, {"-vn", "-sn", "-dn", "-c:a", sound.codec});
    if (sound.codec == "aac") append(arguments, {"-b:a", sound.channels >= 3 ? "448k" : "256k"});
    if (sound.codec != "copy") {
        append(
            arguments,
            {"-af", "aformat=sample_rates=8000|11025|12000|16000|22050|24000|32000|44100|48000|88200|96000"});
    }
    append(arguments, container(muxer_of(sound)));
    return arguments;
}

// Tracks of the source itself keep the tags they have.
FfmpegArguments track_tags(std::span<const TrackSource> tracks, char kind) {
    FfmpegArguments arguments;
    for (std::size_t i = 0; i < tracks.size(); ++i) {
        const auto add = [&](const std::string& key, const std::string& value) {
            if (!tracks[i].file || value.empty()) return;
            append(arguments, {fmt::format("-metadata:s:{}:{}", kind, i), key + "=" + value});
        };
        // An MP4 file has room for three letters, and ffmpeg leaves out "en".
        add("language", three_letter_language(tracks[i].lang.value_or("")));
        add("title", tracks[i].title.value_or(""));
    }
    return arguments;
}

// ffmpeg gives the first frame of a segment with an index the time at which the segment before it ends. In
// open GOPs that is the time of another frame.
FfmpegArguments fmp4_segments(const std::string& init_name) {
    return {"-hls_segment_type",       "fmp4",   "-hls_segment_options", "movflags=+skip_sidx",
            "-hls_fmp4_init_filename", init_name};
}

FfmpegArguments hls_segmenter_args(const std::string& rendition) {
    FfmpegArguments arguments{"-f", "hls", "-hls_time", "6", "-hls_playlist_type", "vod"};
    // By default ffmpeg moves each rendition until its first decoding time is not negative, and the picture,
    // whose frames are reordered, further than the sound.
    append(arguments, {"-avoid_negative_ts", "disabled"});
    append(arguments, fmp4_segments(rendition + "_init.mp4"));
    append(arguments, {"-hls_segment_filename", rendition + "_%05d.m4s", rendition + ".m3u8"});
    return arguments;
}

}  // namespace

SoundOut choose_prepare_codecs(SoundOut requested, const media::FfmpegCapabilities& capabilities) {
    const auto has_muxer = [&](const std::string& name) {
        return std::ranges::count(capabilities.muxers, name) > 0;
    };
    const bool copies = requested.codec == "copy";
    if (has_muxer(muxer_of(requested)) &&
        (copies || std::ranges::count(capabilities.encoders, requested.codec) > 0)) {
        return requested;
    }
    return {"m4a", copies && requested.ext == "flac" && has_muxer("mp4") ? "copy" : "aac",
            requested.channels};
}

Result<FfmpegArguments> copy_arguments(const PrepareArgs& args) {
    if (args.sound) return sound_copy_arguments(args, *args.sound);
    FfmpegArguments arguments = picture_and_sound(args);
    append(arguments, hevc_tag(args.hevc_tag));
    append(arguments, sound_codec(args.transcode_audio, args.channels));
    append(arguments, container("mp4"));
    return arguments;
}

FfmpegArguments tracks_arguments(const TracksArgs& args) {
    const Inputs inputs(args.path, args.audio, args.subs);
    FfmpegArguments arguments = inputs.arguments();
    append(arguments, {"-map", "0:v:0"});
    for (const TrackSource& track : args.audio) append(arguments, inputs.map(track, 'a'));
    for (const TrackSource& track : args.subs) append(arguments, inputs.map(track, 's'));
    append(arguments, {"-c:v", "copy"});
    append(arguments, hevc_tag(args.hevc_tag));
    for (std::size_t i = 0; i < args.audio.size(); ++i) {
        append(arguments,
               sound_codec(args.audio[i].transcode, args.audio[i].channels, fmt::format(":{}", i)));
    }
    if (!args.subs.empty()) append(arguments, {"-c:s", "mov_text"});
    append(arguments, track_tags(args.audio, 'a'));
    append(arguments, track_tags(args.subs, 's'));
    if (!args.audio.empty()) append(arguments, {"-disposition:a", "0", "-disposition:a:0", "default"});
    if (!args.subs.empty()) append(arguments, {"-disposition:s", "0"});
    append(arguments, container("mp4"));
    return arguments;
}

FfmpegArguments cast_hls_arguments(const PrepareArgs& args, const FfmpegArguments& picture_options,
                                   const std::filesystem::path& folder) {
    FfmpegArguments arguments = picture_and_sound(args);
    append(arguments, picture_options);
    append(arguments, {"-c:a", "aac", "-b:a", "192k"});
    std::string filters = media::joined_sound_filter;
    if (args.channels == 6) filters.append(",").append(media::stereo_downmix_filter);
    append(arguments, {"-af", filters});
    if (args.channels != 6) append(arguments, {"-ac", "2"});
    append(arguments, {"-f", "hls", "-hls_time", "4", "-hls_playlist_type", "vod"});
    append(arguments, {"-hls_flags", "independent_segments"});
    append(arguments, hevc_tag(args.fmp4));
    if (args.fmp4) append(arguments, fmp4_segments("init.mp4"));
    const std::string segments = media::output_argument(folder, args.fmp4 ? "seg%05d.m4s" : "seg%05d.ts");
    append(arguments, {"-hls_segment_filename", segments, media::output_argument(folder, "index.m3u8")});
    return arguments;
}

FfmpegArguments airplay_hls_arguments(const std::string& source, const HlsPlan& plan) {
    const Inputs inputs(source, plan.audio, plan.subs);
    FfmpegArguments arguments = inputs.arguments();
    append(arguments, {"-map", "0:v:0", "-c:v", "copy"});
    append(arguments, hevc_tag(plan.hevc_tag));
    append(arguments, hls_segmenter_args("video"));
    for (std::size_t i = 0; i < plan.audio.size(); ++i) {
        append(arguments, inputs.map(plan.audio[i], 'a'));
        append(arguments, sound_codec(plan.audio[i].transcode, plan.audio[i].channels));
        // MPEG-TS has another form of it. For a plain MP4 file ffmpeg would see to that by itself.
        if (plan.audio[i].is_aac && !plan.audio[i].transcode) append(arguments, {"-bsf:a", "aac_adtstoasc"});
        append(arguments, hls_segmenter_args(fmt::format("a{}", i)));
    }
    for (std::size_t i = 0; i < plan.subs.size(); ++i) {
        append(arguments, inputs.map(plan.subs[i], 's'));
        append(arguments, {"-c:s", "webvtt", "-f", "webvtt", fmt::format("s{}.vtt", i)});
    }
    return arguments;
}

}  // namespace qv::cast
