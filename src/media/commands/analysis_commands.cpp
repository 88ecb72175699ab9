#include <filesystem>
#include <memory>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "net/runtime.h"
#include "platform/machine.h"
#include "src/media/commands/media_commands.h"
#include "src/media/credits/credits.h"
#include "src/media/disk_wait.h"
#include "src/media/file_json.h"
#include "src/media/probes/cover_art.h"
#include "src/media/probes/crop_detection.h"
#include "src/media/probes/keyframe_groups.h"
#include "src/media/probes/media_tags.h"
#include "src/media/services/media_services.h"

namespace qv::media {
namespace {

using Disk = std::shared_ptr<DiskWatch>;

// The command that answers a list of files, or of sources, with a list of what `probe` finds for each.
template <class Probe, class File = std::tuple_element_t<0, typename host::Signature<Probe>::Arguments>>
auto for_each(Probe probe) {
    return [probe](std::vector<File> files) {
        return net::block_on(while_disk_answers([probe, files = std::move(files)](const Disk& disk) {
            JsonArray answers;
            for (const File& file : files) {
                if (!disk->go_on()) break;
                answers.push_back(to_json(probe(file, {.disk = disk})));
            }
            return Json(std::move(answers));
        }));
    };
}

Result<Json> crop_detect(const std::string& path, const std::optional<std::vector<double>>& positions) {
    const auto detect = [path, at = positions.value_or(std::vector<double>())](const Disk& disk) {
        return detect_crop(path, at, {.disk = disk});
    };
    QV_TRY(const auto crop, net::block_on(while_disk_answers(detect)));
    if (!crop) return Json();
    return JsonObject{{"x", crop->x}, {"y", crop->y}, {"w", crop->width}, {"h", crop->height}};
}

Result<Json> frame_step_probe(const std::string& path, double position) {
    const auto probe = [path, position](const Disk& disk) {
        return probe_frame_step(path, position, {.disk = disk});
    };
    QV_TRY(const auto spacing, net::block_on(while_disk_answers(probe)));
    return JsonObject{{"start", spacing.start},
                      {"next", to_json(spacing.next)},
                      {"prev", to_json(spacing.previous)},
                      {"longest", spacing.longest},
                      {"ram", platform::memory_size()}};
}

Json picture_shape(const std::filesystem::path& film) {
    const auto shape = read_picture_shape(film);
    return shape ? JsonArray{shape->width, shape->height} : Json();
}

Json track_number(const std::filesystem::path& song, const ProbeLimits& limits) {
    const auto number = read_track_number(song, limits);
    return number ? JsonArray{number->disc, number->track} : Json();
}

}  // namespace

void add_analysis_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media) {
    commands.implement("mpv", "cropDetect", crop_detect);
    commands.implement("mpv", "frameStepProbe", frame_step_probe);
    commands.implement("mpv", "pictureShape", picture_shape);
    commands.implement("mpv", "coverArt", read_cover_art);
    commands.implement("mpv", "containerTitles", for_each(read_container_title));
    commands.implement("mpv", "audioTrackNumbers", for_each(track_number));
    commands.implement("mpv", "audioDurations", for_each(read_duration));

    // The generation is that of the call, so that a forget also beats a search that still waits for a worker.
    commands.implement_in_two_steps(
        "mpv", "introFind", [media](const std::string& path, const std::string& neighbour) {
            return [media, path, neighbour, began = media->store.generation()]() -> Result<Json> {
                const auto find = [=](const Disk& disk) {
                    return find_shared_intro(media->fingerprints, local_file_source(path, disk),
                                             local_file_source(neighbour, disk), SoundWindow::opening, began);
                };
                QV_TRY(const auto shared, net::block_on(while_disk_answers(find)));
                return serialize_time_range(shared ? std::optional(shared->range) : std::nullopt);
            };
        });
    commands.implement_in_two_steps(
        "mpv", "creditsFind",
        [media](std::string path, std::vector<std::filesystem::path> subtitles,
                std::vector<std::string> neighbours) {
            CreditsRequest request{std::move(path), std::move(subtitles), std::move(neighbours)};
            return
                [media, request = std::move(request), began = media->store.generation()]() -> Result<Json> {
                    const auto find = [=](const Disk& disk) {
                        CreditsRequest watched = request;
                        watched.disk = disk;
                        return find_credits_start(media->fingerprints, watched, began);
                    };
                    QV_TRY(const auto credits, net::block_on(while_disk_answers(find)));
                    return serialize_time_range(credits);
                };
        });
}

}  // namespace qv::media
