#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "src/media/commands/media_commands.h"
#include "src/media/services/media_services.h"

namespace qv::media {
namespace {

// On the script's thread, so that a forget which is called next beats a poster that still waits for a worker.
// Whatever is no whole number from 0 on stands for now.
CacheGeneration epoch_of(double number, const MediaServices& media) {
    const CacheGeneration now = media.store.generation();
    if (!std::isfinite(number) || number < 0 || std::trunc(number) != number) return now;
    return std::min(to_integer<CacheGeneration>(number), now);
}

std::uint32_t width_of(std::int64_t number) { return to_integer<std::uint32_t>(static_cast<double>(number)); }

Result<Bytes> answer(const Result<Picture>& picture) {
    if (!picture) return fail(picture.error());
    return picture_answer(*picture);
}

}  // namespace

void add_poster_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media) {
    commands.implement_in_two_steps(
        "mpv", "posterFrame", [media](std::string path, double position, std::string id, double epoch) {
            const PosterRequest request{std::move(id), std::move(path), position, epoch_of(epoch, *media)};
            return [media, request] { return answer(media->poster_maker.capture_poster_frame(request)); };
        });
    commands.implement_in_two_steps(
        "mpv", "posterFrameWide",
        [media](std::string path, double position, std::int64_t width, std::string id, double epoch) {
            const PosterRequest request{std::move(id), std::move(path), position, epoch_of(epoch, *media)};
            return [media, request, width] {
                return answer(media->poster_maker.capture_wide_poster(request, width_of(width)));
            };
        });
    commands.implement("mpv", "posterSaved", [media](const std::string& id, std::int64_t width) {
        return answer(media->poster_maker.saved_poster(id, width_of(width)));
    });

    commands.implement("mpv", "posterFramePath",
                       [media] { return path_text(media->screen_frame.new_path()); });
    commands.implement("mpv", "posterFrameReady",
                       [media] { return media->screen_frame.wait_until_written(); });
    commands.implement_in_two_steps("mpv", "posterFromFrame",
                                    [media](const std::string& id, const std::string& source) {
                                        return [media, id, source, frame = media->screen_frame.pending()] {
                                            return media->screen_frame.save_as_poster(frame, id, source);
                                        };
                                    });
    commands.implement("mpv", "discardPosterFrame", [media] { media->screen_frame.discard(); });
    commands.implement("mpv", "sweepPosterFrames",
                       [media] { media->screen_frame.sweep_poster_frame_files(); });

    commands.implement("mpv", "forgetPoster", [media](const std::string& id) { media->posters.forget(id); });
    commands.implement("mpv", "purgeLinkPosters", [media] { return media->posters.forget_links(); });
    commands.implement("mpv", "prunePosters", [media](const std::vector<std::string>& keep) {
        return media->posters.keep_only(keep);
    });
}

}  // namespace qv::media
