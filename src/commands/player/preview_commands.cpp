#include "src/commands/player/preview_commands.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "src/windows/playback/preview_request.h"
#include "src/windows/preview/cell_preview.h"

namespace qv::commands {

void add_preview_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player,
                          const std::shared_ptr<windows::PreviewLayer>& layer,
                          const std::shared_ptr<media::MediaServices>& media) {
    // `source` and `playing` are "path" and "source" to the interface.
    commands.implement("mpv", "previewFrame",
                       [player](double id, std::string source, std::string playing, double position,
                                std::int64_t width, bool force, double budget_ms) {
                           windows::start_preview_thread(player, {id, std::move(source), std::move(playing),
                                                                  position, width, force, budget_ms});
                       });
    commands.implement("mpv", "previewAsked", [layer](double number, bool exact) {
        layer->note_asked({to_integer<std::uint64_t>(number), exact});
    });
    commands.implement_in_two_steps(
        "mpv", "thumbShow",
        [=](std::string path, double position, bool exact, double number, std::vector<double> crop) {
            media::Storyboard& board = media->storyboard_for(path);
            windows::CellRequest request{board.request(std::move(path)),
                                         position,
                                         {to_integer<std::uint64_t>(number), exact},
                                         std::move(crop)};
            return [player, layer, media, &board, request = std::move(request)]() mutable {
                return windows::show_thumb_cell(*player, *layer, board, std::move(request));
            };
        });
}

}  // namespace qv::commands
