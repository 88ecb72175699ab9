#include "src/cast/convert/copy_names.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/digest.h"

namespace qv::cast {

namespace {

class NameDigest {
public:
    NameDigest& text(std::string_view value) {
        hash_.update(value).update("\xff");
        return *this;
    }
    NameDigest& optional_text(const std::optional<std::string>& value) {
        number(value.has_value());
        return value ? text(*value) : *this;
    }
    NameDigest& number(std::uint64_t value) {
        hash_.update_integer(value);
        return *this;
    }
    NameDigest& flag(bool value) {
        hash_.update_integer<std::uint8_t>(value);
        return *this;
    }
    std::string digits() const { return fmt::format("{:016x}", hash_.finish()); }
    std::string digits_behind(char letter) const {
        return fmt::format("{}{:015x}", letter, hash_.finish() >> 4);
    }

private:
    SipHash13 hash_;
};

std::int64_t modified_seconds(const platform::FileInfo& info) {
    return std::chrono::floor<std::chrono::seconds>(info.modified).time_since_epoch().count();
}

std::string conversion_cache_key(const std::string& path, const platform::FileInfo& info, std::int64_t index,
                                 bool flag) {
    NameDigest digest;
    digest.text(path).number(info.size);
    if (modified_seconds(info) >= 0) digest.number(modified_seconds(info));
    return digest.number(index).flag(flag).digits();
}

void add_track(NameDigest& digest, const TrackSource& track) {
    digest.optional_text(track.file).number(track.index).optional_text(track.lang).optional_text(track.title);
    digest.flag(track.transcode).number(track.channels);
    if (!track.file) return;
    if (const auto info = platform::file_info(local_file(*track.file))) {
        digest.number(info->size).number(std::max<std::int64_t>(modified_seconds(*info), 0));
    }
}

}  // namespace

std::string prepared_copy_cache_name(const PrepareArgs& args, const platform::FileInfo& source) {
    const std::string key =
        conversion_cache_key(args.path, source, args.audio_index, args.transcode_audio && !args.sound);
    if (!args.sound) return key + ".mp4";
    NameDigest digest;
    digest.text("sound-v2")
        .text(key)
        .text(args.sound->ext)
        .text(args.sound->codec)
        .flag(args.sound->channels > 2);
    return digest.digits_behind('s') + "." + args.sound->ext;
}

std::string tracks_copy_cache_name(const TracksArgs& args, const platform::FileInfo& source) {
    NameDigest digest;
    digest.text("tracks-v1").text(conversion_cache_key(args.path, source, -1, false));
    for (const TrackSource& track : args.audio) add_track(digest, track);
    for (const TrackSource& track : args.subs) add_track(digest, track);
    return digest.number(args.audio.size()).flag(args.hevc_tag).digits_behind('t') + ".mp4";
}

}  // namespace qv::cast
