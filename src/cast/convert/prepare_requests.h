// What the interface asks to be prepared for a receiver.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"

namespace qv::cast {

// The absolute path of a file that the interface names, so that ffmpeg cannot take it for an option or a
// protocol. A text that names no file is returned as it is.
std::filesystem::path local_file(const std::string& source);

// A copy of one sound track alone.
struct SoundOut {
    std::string ext;    // "flac", "m4a", "mp3", "ogg" or "wav"
    std::string codec;  // "copy", "aac", "alac" or "flac"
    std::int64_t channels = 0;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&SoundOut::ext>("ext"),
        json_field<&SoundOut::codec>("codec"),
        json_field<&SoundOut::channels>("channels", json_may_miss),
    };
};

// The picture as it is, with one sound track.
struct PrepareArgs {
    std::string path;
    std::int64_t audio_index = 0;  // among the audio streams
    bool transcode_audio = false;
    std::int64_t channels = 0;
    bool hevc_tag = false;
    double duration = 0;   // for progress
    double cap_bytes = 0;  // the cache is trimmed to this afterwards
    bool fmp4 = false;     // HLS segments as fragmented MP4
    std::optional<SoundOut> sound;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&PrepareArgs::path>("path"),
        json_field<&PrepareArgs::audio_index>("audio_index"),
        json_field<&PrepareArgs::transcode_audio>("transcode_audio"),
        json_field<&PrepareArgs::channels>("channels", json_may_miss),
        json_field<&PrepareArgs::hevc_tag>("hevc_tag", json_may_miss),
        json_field<&PrepareArgs::duration>("duration", json_may_miss),
        json_field<&PrepareArgs::cap_bytes>("cap_bytes", json_may_miss),
        json_field<&PrepareArgs::fmp4>("fmp4", json_may_miss),
        json_field<&PrepareArgs::sound>("sound", json_may_miss),
    };
};

struct TrackSource {
    std::optional<std::string> file;  // nothing: the source itself
    std::int64_t index = 0;           // among that file's streams of the kind
    std::optional<std::string> lang;
    std::optional<std::string> title;
    bool transcode = false;
    std::int64_t channels = 0;
    bool is_aac = false;  // not asked for, but found out from the file

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&TrackSource::file>("file"),
        json_field<&TrackSource::index>("index"),
        json_field<&TrackSource::lang>("lang"),
        json_field<&TrackSource::title>("title"),
        json_field<&TrackSource::transcode>("transcode", json_may_miss),
        json_field<&TrackSource::channels>("channels", json_may_miss),
    };
};

// The picture as it is, with any sound and subtitle tracks, in one MP4 file.
struct TracksArgs {
    std::string path;
    std::vector<TrackSource> audio;
    std::vector<TrackSource> subs;
    bool hevc_tag = false;
    double duration = 0;
    double cap_bytes = 0;
    bool probe = false;  // only look whether the copy is there

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&TracksArgs::path>("path"),
        json_field<&TracksArgs::audio>("audio", json_may_miss),
        json_field<&TracksArgs::subs>("subs", json_may_miss),
        json_field<&TracksArgs::hevc_tag>("hevc_tag", json_may_miss),
        json_field<&TracksArgs::duration>("duration", json_may_miss),
        json_field<&TracksArgs::cap_bytes>("cap_bytes", json_may_miss),
        json_field<&TracksArgs::probe>("probe", json_may_miss),
    };
};

// The same as HLS renditions under a master playlist.
struct HlsPlan {
    std::vector<TrackSource> audio;
    std::vector<TrackSource> subs;
    bool hevc_tag = false;
    std::int64_t width = 0;
    std::int64_t height = 0;
    double frame_rate = 0;
    std::optional<std::string> range;  // "PQ" or "HLG"
    bool hidden = false;               // the titles of tracks are not shown

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&HlsPlan::audio>("audio"),
        json_field<&HlsPlan::subs>("subs"),
        json_field<&HlsPlan::hevc_tag>("hevcTag"),
        json_field<&HlsPlan::width>("width"),
        json_field<&HlsPlan::height>("height"),
        json_field<&HlsPlan::frame_rate>("frameRate", json_may_miss),
        json_field<&HlsPlan::range>("range"),
        json_field<&HlsPlan::hidden>("hidden"),
    };
};

}  // namespace qv::cast
