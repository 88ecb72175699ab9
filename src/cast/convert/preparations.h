// Repackaging a film for a receiver, ahead of playing it: the picture stays as it is, the sound may be
// encoded.
//
//     const auto ticket = preparations.slot.take_ticket();
//     QV_TRY(const auto copy, preparations.prepare_copy(args, ticket));        // on the blocking pool
//
// Each blocks until it is done, and leaves nothing behind when it fails: with the system's words,
// "no ffmpeg binary", "the disk does not answer", or those of look_at_picture or PrepareSlot. A copy is
// made once and then answered from the cache.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "src/cast/cache/cast_cache.h"
#include "src/cast/convert/prepare_arguments.h"
#include "src/media/ffmpeg/prepare_slot.h"

namespace qv::cast {

class Preparations {
public:
    using Path = std::filesystem::path;
    using Ticket = media::PrepareTicket;

    explicit Preparations(std::shared_ptr<CastCache> cache) : cache_(std::move(cache)) {}

    // An MP4 file, or a sound file.
    Result<Path> prepare_copy(PrepareArgs args, Ticket ticket);
    // What prepare_copy would answer without running ffmpeg.
    std::optional<Path> find_prepared_copy(PrepareArgs args);
    // An MP4 file; nothing when `probe` found none.
    Result<std::optional<Path>> prepare_tracks(const TracksArgs& args, Ticket ticket);

    // These two make a new HLS package. Both fail with "HLS cannot turn or trim the film: convert it
    // instead", too. The first returns the playlist, and fails with "no such file", too.
    Result<Path> segment_hls_for_cast(const PrepareArgs& args, Ticket ticket);
    // The second has renditions, and returns the folder.
    Result<Path> segment_hls_for_airplay(const std::string& source, HlsPlan plan, double duration,
                                         Ticket ticket);

    media::PrepareSlot slot;

private:
    // Fails when the disk does not answer in time, and when the ticket is canceled before it does.
    Result<> wait_for_disk(const std::string& source, Ticket ticket) const;
    // The same for the film and all files of its tracks.
    Result<> wait_for_disks(const std::string& film, const auto& tracks, Ticket ticket) const;
    const media::FfmpegCapabilities& ffmpeg_capabilities(const Path& ffmpeg);
    // Where the copy then lies: with the private ones, too, if the viewer has hidden a source meanwhile.
    Result<Path> produce_prepared_copy(platform::Command command, const Path& copy,
                                       const CastCache::Sources& sources,
                                       const std::function<bool()>& is_hidden, double duration,
                                       double cap_bytes, Ticket ticket);

    const std::shared_ptr<CastCache> cache_;
    std::once_flag capabilities_listed_;
    media::FfmpegCapabilities capabilities_;
};

}  // namespace qv::cast
