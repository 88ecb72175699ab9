#include "src/windows/render/software_renderer.h"

#include <algorithm>
#include <cstdio>
#include <string_view>
#include <utility>

#include "src/windows/mpv/software_filters.h"
#include "src/windows/render/render_parameter.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

// A refused call draws nothing and takes microseconds. Usually one call is made, two when the crop changes.
constexpr int max_attempts = 100;

// A frame that is too bright is better than none, should mpv refuse the filter.
constexpr auto longest_toning = 2s;

}  // namespace

Result<std::unique_ptr<SoftwareRenderer>> SoftwareRenderer::start(const Mpv& core) {
    QV_TRY(auto client, core.create_client("software_renderer", {MPV_EVENT_LOG_MESSAGE}));
    std::unique_ptr<SoftwareRenderer> renderer(new SoftwareRenderer(std::move(client)));
    const LibMpv& lib = core.lib();
    const auto take_pixels_away = [](void* self) {
        static_cast<SoftwareRenderer*>(self)->pixels() = nullptr;
    };
    lib.mpv_set_wakeup_callback(renderer->mpv_->handle(), take_pixels_away, renderer.get());
    const int code = lib.mpv_request_log_messages(renderer->mpv_->handle(), "v");
    if (code < 0) return fail("mpv_request_log_messages: " + lib.error_text(code));
    return renderer;
}

Result<Drawn> SoftwareRenderer::draw(mpv_render_context* context, const platform::Canvas& canvas) {
    const std::array size{canvas.size.width, canvas.size.height};
    parameters_[0].type = MPV_RENDER_PARAM_SW_POINTER;
    parameters_[1] = parameter(MPV_RENDER_PARAM_SW_SIZE, size.data());
    parameters_[2] = parameter(MPV_RENDER_PARAM_SW_FORMAT, "bgr0");
    parameters_[3] = parameter(MPV_RENDER_PARAM_SW_STRIDE, &canvas.stride);
    parameters_[4] = parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &never_block);
    parameters_[5] = last_parameter;

    for (int attempt = 0; attempt < max_attempts; ++attempt) {
        pixels() = canvas.pixels.data();  // before the log is read: a later line must find it there
        const bool news = read_log();
        if (!can_draw()) {
            if (attempt > 0 && !news) break;
            pixels() = nullptr;  // the call only takes the frame, and logs the crop if that has changed
        }
        const int code = mpv_->lib().mpv_render_context_render(context, parameters_.data());
        if (code >= 0) return Drawn::frame;
        if (code != MPV_ERROR_INVALID_PARAMETER || pixels() != nullptr)
            return fail("render: " + mpv_->lib().error_text(code));
    }
    std::ranges::fill(canvas.pixels, std::byte{0});
    return Drawn::withheld;
}

bool SoftwareRenderer::can_draw() const {
    return !rotated_ && toning_.passed() && crop_end_.width <= frame_.width &&
           crop_end_.height <= frame_.height;
}

bool SoftwareRenderer::read_log() {
    for (bool any = false;; any = true) {
        const mpv_event& event = *mpv_->lib().mpv_wait_event(mpv_->handle(), 0);
        if (event.event_id == MPV_EVENT_NONE) return any;
        if (event.event_id == MPV_EVENT_LOG_MESSAGE)
            read_line(*static_cast<mpv_event_log_message*>(event.data));
    }
}

void SoftwareRenderer::read_line(const mpv_event_log_message& line) {
    const std::string_view module = line.prefix;
    const std::string_view text = line.text;
    if (module == "vo/libmpv" && text.starts_with("reconfig to ")) {
        rotated_ = text.contains(" rot=");
        toning_ = platform::Deadline(has_yet_to_be_toned(text) ? longest_toning : 0s);
    }
    if (module != "libmpv_render") return;
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    if (std::sscanf(line.text, "Video source: %dx%d", &width, &height) == 2) frame_ = {width, height};
    if (std::sscanf(line.text, "Video display: (%d, %d) %dx%d", &x, &y, &width, &height) == 4)
        crop_end_ = {x + width, y + height};
}

}  // namespace qv::windows
