#include "src/windows/preview/preview_opening.h"

#include <chrono>
#include <utility>
#include <vector>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

constexpr std::chrono::seconds first_frame_timeout(8);

constexpr const char* network_properties[] = {
    "user-agent", "referrer",       "http-header-fields",    "cookies",         "cookies-file",
    "http-proxy", "tls-verify",     "tls-ca-file",           "network-timeout", "stream-lavf-o",
    "demuxer",    "demuxer-lavf-o", "curl-max-request-size",
};

// They belong to the stream that playback has open, so that must be the same before and after.
Result<std::vector<NetworkOption>> network_options(const Mpv& playback, const PreviewOpening& opening) {
    const auto same_stream = [&] {
        const auto stream = playback_stream_url(playback, opening.source);
        return stream && *stream == opening.stream;
    };
    if (!same_stream()) return fail(another_file());
    const auto free_node = [lib = opening.lib](mpv_node* node) {
        lib->mpv_free_node_contents(node);
        delete node;
    };
    std::vector<NetworkOption> options;
    for (const char* name : network_properties) {
        mpv_node value{};
        if (playback.lib().mpv_get_property(playback.handle(), name, MPV_FORMAT_NODE, &value) >= 0)
            options.push_back({name, {new mpv_node(value), free_node}});
    }
    if (!same_stream()) return fail(another_file());
    return options;
}

// The previous core gives up its decoder first, unless that takes too long.
void wait_for_previous_core(CoreCloser& closer, const PreviewOpening& opening) {
    closer.wait_until_at_most(1, preview_close_timeout, opening.links.cancel);
}

Result<std::shared_ptr<PreviewCore>> open_preview_core(CoreCloser& closer, const PreviewOpening& opening) {
    if (opening.links.cancel.stop_requested()) return fail(another_file());
    QV_TRY(auto started, PreviewCore::start(opening.lib, opening.stream.value_or(opening.source),
                                            opening.options, opening.links));
    auto core = closer.adopt(std::move(started));
    QV_TRY(core->wait_for_first_frame(first_frame_timeout, opening.links.cancel));
    trace_preview("core on {} (adapter {:08x}:{:08x})", core->renderer().device_name(), 0, 0);
    return core;
}

}  // namespace

Error another_file() { return Error("playback opened another file"); }

Result<std::string> playback_stream_url(const Mpv& playback, const std::string& link) {
    if (playback.text("path") != link) return fail(another_file());
    const std::string stream = playback.text("stream-open-filename").value_or("");
    return stream.empty() ? link : stream;
}

OpenedPreview open_preview_with_hwdec(const Mpv& playback, CoreCloser& closer, PreviewOpening opening) {
    wait_for_previous_core(closer, opening);
    if (opening.stream) {
        auto options = network_options(playback, opening);
        if (!options) return {fail(options.error())};
        opening.options.network_options = *std::move(options);
    }
    const auto playback_decoder = [&] { return playback.text("hwdec-current").value_or(""); };
    const std::string before = playback_decoder();
    auto core = open_preview_core(closer, opening);
    const bool lost = core && opening.options.hwdec != "no" && is_hardware_decoder(before) &&
                      !is_hardware_decoder(playback_decoder()) && !opening.links.cancel.stop_requested();
    if (!lost) return {std::move(core)};

    log_preview(
        "playback lost its hardware decoder ('{}') to the preview core: software previews from here on",
        before);
    core->reset();
    wait_for_previous_core(closer, opening);
    playback.set_property("hwdec", "no");  // mpv tries again only when the value changes
    playback.set_property("hwdec", opening.playback_hwdec);
    opening.options.hwdec = "no";
    return {open_preview_core(closer, opening), true};
}

}  // namespace qv::windows
