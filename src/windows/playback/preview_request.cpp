#include "src/windows/playback/preview_request.h"

#include <atomic>
#include <cmath>
#include <utility>

#include "host/module.h"
#include "platform/threads.h"
#include "src/windows/playback/core.h"

namespace qv::windows {

namespace {

Json number_or_null(double number) { return std::isfinite(number) ? Json(number) : Json(); }

void answer(double id, const Result<double>& shown) {
    JsonObject payload{{"id", number_or_null(id)}, {"ok", shown.has_value()}};
    if (shown) {
        payload.append("value", number_or_null(*shown));
    } else {
        payload.append("error", shown.error().message());
    }
    host::emit_module_event("mpv", "preview", std::move(payload));
}

Result<double> show(PlayerState& player, const PreviewRequest& request) {
    if (player.route != OutputRoute::ux_layer)
        return fail("the preview core is shown on the composition-layer route only");
    QV_TRY(const auto core, lock_mpv_core(player));
    const LayerTarget target = layer_target(player, player.display.get().value_or(host::DisplayInfo()));
    if (target.kind == LayerKind::undecided) return fail("the window's display is not known yet");
    if (!player.preview_host) return fail("there is no preview player");
    return player.preview_host->show(request, target, *core);
}

void answer_preview_ask(PlayerState& player, const PreviewRequest& request) {
    answer(request.id, show(player, request));
}

}  // namespace

void start_preview_thread(const std::shared_ptr<PlayerState>& player, PreviewRequest request) {
    static std::atomic<std::uint64_t> calls = 0;
    request.order = ++calls;
    if (player->preview_host) request.film = player->preview_host->film();
    const double id = request.id;
    const auto started = platform::start_detached_thread(
        "mpv-preview-ask", [player, request = std::move(request)] { answer_preview_ask(*player, request); });
    if (!started) answer(id, fail(started.error()));
}

}  // namespace qv::windows
