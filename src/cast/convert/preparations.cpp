#include "src/cast/convert/preparations.h"

#include <algorithm>
#include <cerrno>

#include "base/numbers.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/cast/convert/copy_names.h"
#include "src/cast/convert/hls_playlists.h"
#include "src/cast/convert/plain_subtitles.h"
#include "src/cast/convert/stream_copy.h"
#include "src/media/disk_wait.h"
#include "src/media/ffmpeg/locate_ffmpeg.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::cast {

using media::append;
using Path = Preparations::Path;

namespace {

Result<Path> require_ffmpeg() {
    if (auto ffmpeg = media::locate_ffmpeg_exe()) return *std::move(ffmpeg);
    return fail("no ffmpeg binary");
}

// ffmpeg's HLS muxer says nothing when a segment is cut short, so the disk is asked whether it has room left.
Result<> check_output(Result<> made, const Path& output) {
    constexpr std::uint64_t min_free_bytes = 1 << 20;
    const auto free = platform::free_space(output);
    if (made && free && *free < min_free_bytes) return fail_system(ENOSPC);
    return made;
}

// ffmpeg follows a list to whatever files it names.
bool is_private(const std::string& film) {
    return media::is_private_media(film) ||
           media::may_list_private_media(local_file(film).native(), media::private_media());
}

// `tracks` has the lists `audio` and `subs`. Subtitles are texts without being lists.
bool is_any_private(const std::string& film, const auto& tracks) {
    const auto has_private_sound = [](const TrackSource& track) {
        return track.file && is_private(*track.file);
    };
    const auto has_private_text = [](const TrackSource& track) {
        return track.file && media::is_private_media(*track.file);
    };
    return is_private(film) || std::ranges::any_of(tracks.audio, has_private_sound) ||
           std::ranges::any_of(tracks.subs, has_private_text);
}

// Also as the disk names them now: links may go.
CastCache::Sources sources_of(std::vector<std::string> films) {
    media::FilmIdentity film = media::identify_film(films.front());
    for (const std::string& name : std::vector(films)) {
        const auto real = platform::canonical_path(local_file(name));
        if (real && *real != name) films.push_back(media::source_of_file(*real));
    }
    return {.names = std::move(films), .film = std::move(film)};
}

CastCache::Sources sources_of(const std::string& film, const auto& tracks) {
    std::vector<std::string> films{film};
    for (const TrackSource& track : tracks.audio) {
        if (track.file) films.push_back(*track.file);
    }
    // Texts look like lists of files. As folders, nobody looks into them.
    for (const TrackSource& track : tracks.subs) {
        if (track.file) films.push_back(*track.file + "/");
    }
    return sources_of(std::move(films));
}

// What `look` says of the film, for as long as its disk answers and the ticket is not canceled.
auto look_in_time(auto look, const std::string& film, auto detail, const media::PrepareSlot& slot,
                  media::PrepareTicket ticket) {
    return net::block_on(media::answer_in_time(net::on_pool(look, local_file(film), detail),
                                               [&] { return slot.check(ticket); }));
}

// What look_at_picture says, of a film that HLS shows as it is.
Result<PictureCopy> look_at_picture_for_hls(const Path& film, Container container) {
    QV_TRY(auto picture, look_at_picture(film, container));
    if (!picture.fits_hls) return fail("HLS cannot turn or trim the film: convert it instead");
    return picture;
}

// Plain copies of subtitle files, for as long as this lives. Those in films stay as they are: all of it
// would have to be read once more.
class PlainSubtitles {
public:
    PlainSubtitles(CastCache& cache, media::PrepareSlot& slot) : cache_(cache), slot_(slot) {}
    ~PlainSubtitles() {
        for (const auto& copy : copies_) copy->discard();
    }
    PlainSubtitles(const PlainSubtitles&) = delete;
    PlainSubtitles& operator=(const PlainSubtitles&) = delete;

    Result<> put_in_place(std::vector<TrackSource>& tracks, const std::string& film, const Path& ffmpeg,
                          media::PrepareTicket ticket) {
        const auto run_ffmpeg = [&](const media::FfmpegArguments& arguments) {
            return slot_.run_ffmpeg_child({ffmpeg, arguments}, 0, ticket);
        };
        for (TrackSource& track : tracks) {
            if (!track.file || !is_subtitle_file(*track.file)) continue;
            const SubtitleFile subtitles{local_file(*track.file), track.index, local_file(film)};
            QV_TRY(copies_.emplace_back(), copy_plain_subtitles(cache_, subtitles, run_ffmpeg));
            track.file = copies_.back()->path();
            track.index = 0;
        }
        return {};
    }

private:
    CastCache& cache_;
    media::PrepareSlot& slot_;
    std::vector<CastCache::SharedClaim> copies_;
};

}  // namespace

Result<> Preparations::wait_for_disk(const std::string& source, Ticket ticket) const {
    QV_TRY(media::is_file_in_time(local_file(source), [&] { return slot.check(ticket); }));
    return {};
}

Result<> Preparations::wait_for_disks(const std::string& film, const auto& tracks, Ticket ticket) const {
    QV_TRY(wait_for_disk(film, ticket));
    for (const auto* kind : {&tracks.audio, &tracks.subs}) {
        for (const TrackSource& track : *kind) {
            if (track.file) QV_TRY(wait_for_disk(*track.file, ticket));
        }
    }
    return {};
}

Result<Path> Preparations::prepare_copy(PrepareArgs args, Ticket ticket) {
    QV_TRY(wait_for_disk(args.path, ticket));
    QV_TRY(const auto source, platform::file_info(local_file(args.path)));
    QV_TRY(const Path folder, cache_->make_copies_folder(is_private(args.path)));
    QV_TRY(const Path ffmpeg, require_ffmpeg());
    if (args.sound) args.sound = choose_prepare_codecs(*args.sound, ffmpeg_capabilities(ffmpeg));
    QV_TRY(const auto copying, copy_arguments(args));
    Path copy = folder / prepared_copy_cache_name(args, source);
    if (cache_->keep_existing_copy(copy)) return copy;
    FfmpegArguments arguments;
    if (!args.sound) {
        QV_TRY(const auto picture, look_in_time(look_at_picture, args.path, Container::mp4, slot, ticket));
        arguments = picture.input_options;
    }
    append(arguments, copying);
    return produce_prepared_copy(
        {ffmpeg, std::move(arguments)}, copy, sources_of({args.path}), [&] { return is_private(args.path); },
        args.duration, args.cap_bytes, ticket);
}

std::optional<Path> Preparations::find_prepared_copy(PrepareArgs args) {
    if (!wait_for_disk(args.path, slot.take_ticket())) return std::nullopt;
    const auto source = platform::file_info(local_file(args.path));
    if (!source) return std::nullopt;
    if (args.sound) {
        const auto ffmpeg = media::locate_ffmpeg_exe();
        if (!ffmpeg) return std::nullopt;
        args.sound = choose_prepare_codecs(*args.sound, ffmpeg_capabilities(*ffmpeg));
    }
    Path copy = cache_->copies_folder(is_private(args.path)) / prepared_copy_cache_name(args, *source);
    if (!cache_->keep_existing_copy(copy)) return std::nullopt;
    return copy;
}

Result<std::optional<Path>> Preparations::prepare_tracks(const TracksArgs& args, Ticket ticket) {
    QV_TRY(wait_for_disks(args.path, args, ticket));
    QV_TRY(const auto source, platform::file_info(local_file(args.path)));
    QV_TRY(const Path folder, cache_->make_copies_folder(is_any_private(args.path, args)));
    Path copy = folder / tracks_copy_cache_name(args, source);
    if (cache_->keep_existing_copy(copy)) return copy;
    if (args.probe) return std::nullopt;
    QV_TRY(const Path ffmpeg, require_ffmpeg());
    QV_TRY(const auto picture, look_in_time(look_at_picture, args.path, Container::mp4, slot, ticket));
    TracksArgs plain = args;
    PlainSubtitles subtitles(*cache_, slot);
    QV_TRY(subtitles.put_in_place(plain.subs, args.path, ffmpeg, ticket));
    FfmpegArguments arguments = picture.input_options;
    append(arguments, tracks_arguments(plain));
    return produce_prepared_copy(
        {ffmpeg, std::move(arguments)}, copy, sources_of(args.path, args),
        [&] { return is_any_private(args.path, args); }, args.duration, args.cap_bytes, ticket);
}

Result<Path> Preparations::segment_hls_for_cast(const PrepareArgs& args, Ticket ticket) {
    QV_TRY(wait_for_disk(args.path, ticket));
    if (!platform::is_file(local_file(args.path), platform::Links::keep)) return fail("no such file");
    QV_TRY(const Path ffmpeg, require_ffmpeg());
    const Container container = args.fmp4 ? Container::mp4 : Container::mpeg_ts;
    QV_TRY(const auto picture, look_in_time(look_at_picture_for_hls, args.path, container, slot, ticket));
    QV_TRY(const auto package, cache_->make_package("", sources_of({args.path}), is_private(args.path)));
    FfmpegArguments arguments = picture.input_options;
    append(arguments, cast_hls_arguments(args, picture.output_options, package->path()));
    const auto made = check_output(
        slot.run_ffmpeg_child({ffmpeg, std::move(arguments), package->path()}, args.duration, ticket),
        package->path());
    if (made) return package->path() / "index.m3u8";
    package->discard();
    return fail(made.error());
}

Result<Path> Preparations::segment_hls_for_airplay(const std::string& source, HlsPlan plan, double duration,
                                                   Ticket ticket) {
    QV_TRY(wait_for_disks(source, plan, ticket));
    QV_TRY(platform::file_info(local_file(source)));
    QV_TRY(const Path ffmpeg, require_ffmpeg());
    QV_TRY(const auto picture, look_in_time(look_at_picture_for_hls, source, Container::mp4, slot, ticket));
    for (TrackSource& track : plan.audio) {
        QV_TRY(track.is_aac,
               look_in_time(is_aac_track, track.file.value_or(source), track.index, slot, ticket));
    }
    HlsPlan plain = plan;
    PlainSubtitles subtitles(*cache_, slot);
    QV_TRY(subtitles.put_in_place(plain.subs, source, ffmpeg, ticket));
    FfmpegArguments arguments = picture.input_options;
    append(arguments, airplay_hls_arguments(source, plain));
    QV_TRY(const auto package,
           cache_->make_package(airplay_prefix, sources_of(source, plan), is_any_private(source, plan)));
    auto made =
        check_output(slot.run_ffmpeg_child({ffmpeg, std::move(arguments), package->path()}, duration, ticket),
                     package->path());
    if (made) made = write_hls_playlists(package->path(), plan);
    if (made) return package->path();
    package->discard();
    return fail(made.error());
}

// Asked of the first ffmpeg that is found, and kept even when that one says nothing.
const media::FfmpegCapabilities& Preparations::ffmpeg_capabilities(const Path& ffmpeg) {
    std::call_once(capabilities_listed_, [&] {
        capabilities_ = {media::list_ffmpeg_capabilities(ffmpeg, "-encoders"),
                         media::list_ffmpeg_capabilities(ffmpeg, "-muxers")};
    });
    return capabilities_;
}

Result<Path> Preparations::produce_prepared_copy(platform::Command command, const Path& copy,
                                                 const CastCache::Sources& sources,
                                                 const std::function<bool()>& is_hidden, double duration,
                                                 double cap_bytes, Ticket ticket) {
    QV_TRY(const auto part, cache_->reserve_part_file(copy));
    command.arguments.push_back(part->path());
    auto made = slot.run_ffmpeg_child(std::move(command), duration, ticket);
    Path published = copy;
    if (made && (is_hidden() || media::is_hidden_after_move(sources.film))) {
        const auto folder = cache_->make_copies_folder(true);
        if (!folder)
            made = fail(folder.error());
        else
            published = *folder / copy.filename();
    }
    if (made) made = cache_->publish_copy(*part, published, to_integer<std::uint64_t>(cap_bytes), sources);
    if (made) return published;
    part->discard();
    return fail(made.error());
}

}  // namespace qv::cast
