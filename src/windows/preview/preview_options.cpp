#include "src/windows/preview/preview_options.h"

#include <utility>

#include "platform/environment.h"
#include "src/windows/mpv/video_crop.h"
#include "src/windows/playback/picture_colours.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using Option = std::pair<const char*, const char*>;

// No sound, no subtitles, no scripts, no input, and nothing left on the disk.
constexpr Option picture_only[] = {
    {"keep-open", "always"},
    {"idle", "yes"},
    {"aid", "no"},
    {"sid", "no"},
    {"ao", "null"},
    {"audio-display", "no"},
    {"autoload-files", "no"},
    {"hr-seek", "yes"},
    {"video-sync", "audio"},
    {"hdr-compute-peak", "no"},
    {"vd-lavc-dr", "no"},  // as in playback
    {"osc", "no"},
    {"osd-level", "0"},
    {"ytdl", "no"},
    {"load-scripts", "no"},
    {"load-stats-overlay", "no"},
    {"load-osd-console", "no"},
    {"load-auto-profiles", "no"},
    // mpv 0.35 has none of the next four, and the log says so at each opening.
    {"load-select", "no"},
    {"load-positioning", "no"},
    {"load-commands", "no"},
    {"load-context-menu", "no"},
    {"input-default-bindings", "no"},
    {"input-media-keys", "no"},
    {"terminal", "no"},
    {"resume-playback", "no"},
    {"save-position-on-quit", "no"},
};

constexpr Option small_cache[] = {
    {"demuxer-readahead-secs", "0"},
    {"demuxer-max-bytes", "64MiB"},
    {"demuxer-max-back-bytes", "0"},
    {"cache", "no"},
    {"keepaspect", "no"},
};

}  // namespace

std::vector<CoreOption> preview_option_list(const PreviewCoreOptions& options) {
    std::vector<CoreOption> list;
    const auto add = [&](const auto& pairs) {
        for (const auto& [name, value] : pairs) list.push_back({name, value});
    };
    const bool plays = options.playback.has_value();
    add(options.base_options);
    add(MpvOptions{{"vo", "libmpv"},
                   {"hwdec", options.hwdec},
                   {"vd-lavc-threads", "3"},
                   {"pause", plays ? "no" : "yes"},
                   {"loop-file", plays ? "inf" : "no"}});
    add(picture_only);
    if (!plays) add(small_cache);
    const std::string usual_transfer = platform::environment_text("QVUI_SDR_TRC").value_or("auto");
    add(colour_options(options.display, options.target_trc.value_or(usual_transfer)));
    add_extra_options(list, platform::environment_text("QVUI_PREVIEW_EXTRA").value_or(""));
    return list;
}

Result<std::unique_ptr<Mpv>> create_preview_mpv(std::shared_ptr<const LibMpv> lib,
                                                const PreviewCoreOptions& options) {
    QV_TRY(auto mpv, Mpv::create(std::move(lib)));
    const LibMpv& api = mpv->lib();
    for (const CoreOption& option : preview_option_list(options)) {
        QV_TRY(refuse_nul(option.name));
        QV_TRY(refuse_nul(option.value));
        if (option.name == video_crop_option) continue;  // follows below
        const int code = api.mpv_set_option_string(mpv->handle(), option.name.c_str(), option.value.c_str());
        if (code < 0) log_preview("option {}={}: {}", option.name, option.value, api.error_text(code));
    }
    for (const auto& [name, value] : options.network_options) {
        const int code = api.mpv_set_option(mpv->handle(), name.c_str(), MPV_FORMAT_NODE, value.get());
        if (code < 0) log_preview("option {}: {}", name, api.error_text(code));
    }
    QV_TRY(mpv->start());
    if (!options.network_options.empty()) {
        // Otherwise a live event begins where it is now, and what came before is out of reach.
        mpv->command({"change-list", "demuxer-lavf-o", "append", "live_start_index=0"});
    }
    for (const auto& [name, value] : options.base_options) {
        if (name == video_crop_option) QV_TRY(mpv->set(name, value));
    }
    return mpv;
}

}  // namespace qv::windows
