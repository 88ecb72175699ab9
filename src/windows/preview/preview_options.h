// What a preview core is told before it starts.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/graphics.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/core_options.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

struct NetworkOption {
    std::string name;
    std::shared_ptr<mpv_node> value;
};

struct PreviewCoreOptions {
    std::string hwdec = "no";
    MpvOptions base_options;  // the fixed ones override them
    std::vector<NetworkOption> network_options;
    std::optional<std::string> target_trc;  // for SDR; without it QVUI_SDR_TRC
    LayerTarget display;
    bool in_memory = true;
    std::shared_ptr<platform::GraphicsDevice> device;  // unless in memory; without one the core opens its own
    // Makes it a stand-in for playback, for measuring: it plays in a loop at this size and answers no
    // request.
    std::optional<platform::Size> playback;
    std::int64_t width = 0;  // of its frames; at least 16 and at most the film's are used
    bool judge_decoder = false;
};

// In the order in which they are set. QVUI_PREVIEW_EXTRA comes last.
std::vector<CoreOption> preview_option_list(const PreviewCoreOptions& options);

// An initialised core without a film. An option that mpv refuses is only logged.
Result<std::unique_ptr<Mpv>> create_preview_mpv(std::shared_ptr<const LibMpv> lib,
                                                const PreviewCoreOptions& options);

}  // namespace qv::windows
