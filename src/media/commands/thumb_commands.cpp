#include <optional>
#include <string>
#include <utility>

#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/media/commands/media_commands.h"
#include "src/media/services/media_services.h"

namespace qv::media {

void add_thumb_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media,
                        std::function<bool()> hdr_output_active) {
    commands.implement_in_two_steps("mpv", "thumbStart", [media](std::string path, double duration) {
        Storyboard& board = media->storyboard_for(path);
        std::optional<Storyboard::Request> request;
        if (!home::switch_is_on("QVUI_NO_THUMBS")) request = board.request(std::move(path));
        return [media, &board, request = std::move(request), duration]() mutable -> Result<> {
            return request ? media->start_storyboard(board, *std::move(request), duration) : Result<>();
        };
    });
    commands.implement_in_two_steps(
        "mpv", "thumbGet", [media](std::string path, double position, bool exact) {
            Storyboard& board = media->storyboard_for(path);
            return [media, &board, request = board.request(std::move(path)), position,
                    exact]() mutable -> Result<Bytes> {
                const Precision precision = exact ? Precision::exact : Precision::grid;
                QV_TRY(const auto picture, board.get_thumb_image(std::move(request), position, precision));
                return picture_answer(picture);
            };
        });
    commands.implement("mpv", "thumbStop", [media] { media->stop_storyboard(); });
    commands.implement("mpv", "thumbLayered",
                       [media, hdr = std::move(hdr_output_active)](const std::string& path) {
                           return hdr() && media->storyboard().has_pq_layers(path);
                       });

    commands.implement("mpv", "forgetThumbs", [media](const std::string& path) {
        media->forget_cached_thumbs_and_fingerprints(path);
    });
    commands.implement("mpv", "forgetThumbsUnder",
                       [media](const std::string& folder) { return media->forget_under(folder); });
    commands.implement("mpv", "forgetPrivateThumbs", [media] {
        const PrivateMediaList list = private_media();
        const std::size_t count = media->forget_private(list);
        if (forgotten_source_filter(list)) home::hide_private_films_in_kept_logs(private_names());
        return count;
    });
    commands.implement("mpv", "clearThumbCache", [media] { media->clear(); });
    commands.implement("mpv", "cacheEpoch", [media] { return media->store.generation(); });
}

}  // namespace qv::media
