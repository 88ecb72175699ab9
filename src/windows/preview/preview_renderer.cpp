#include "src/windows/preview/preview_renderer.h"

#include <utility>

#include "platform/threads.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

using platform::Clock;
using platform::Picture;
using platform::PixelFormat;

namespace {

constexpr std::chrono::seconds slow_frame{2};

}  // namespace

PreviewRenderer::PreviewRenderer(Mpv& mpv, const PreviewCoreOptions& options)
    : mpv_(mpv),
      in_memory_(options.in_memory),
      plays_(options.playback.has_value()),
      format_(!in_memory_ && options.display.kind == LayerKind::hdr10 ? PixelFormat::rgb10a2
                                                                      : PixelFormat::bgra8),
      size_(options.playback.value_or(platform::Size())),
      device_(in_memory_ ? nullptr : options.device) {}

Result<std::unique_ptr<PreviewRenderer>> PreviewRenderer::start(Mpv& mpv, const PreviewCoreOptions& options,
                                                                platform::Deadline deadline,
                                                                const std::stop_token& cancel) {
    std::unique_ptr<PreviewRenderer> renderer(new PreviewRenderer(mpv, options));
    QV_TRY(renderer->thread_,
           platform::start_thread("mpv-preview-render", [self = renderer.get()] { self->run(); }));
    std::unique_lock lock(renderer->mutex_);
    const RenderStatus& status = renderer->status_;
    renderer->started_.wait_until(lock, cancel, deadline.at(), [&] { return status.ready || status.error; });
    if (status.error) return fail(*status.error);
    if (!status.ready) return fail("the preview's render context did not start");
    return renderer;
}

PreviewRenderer::~PreviewRenderer() {
    stopping_ = true;
    signal_.notify();
}

RenderStatus PreviewRenderer::status() const {
    const std::scoped_lock lock(mutex_);
    return status_;
}

void PreviewRenderer::run() {
    const auto opened = open();
    {
        const std::scoped_lock lock(mutex_);
        status_.ready = opened.has_value();
        if (!opened) status_.error = opened.error();
    }
    started_.notify_all();
    while (opened && !stopping_) {
        if (const auto done = turn(); !done) {
            const std::scoped_lock lock(mutex_);
            status_.error = done.error();
            mpv_.lib().mpv_wakeup(mpv_.handle());
        }
        signal_.wait(platform::Deadline::never());
    }
    // libmpv aborts when a core ends before its render context, so this goes even without the device.
    const auto use = use_device();
    renderer_.reset();
}

Result<> PreviewRenderer::open() {
    if (!in_memory_ && !device_) {
        QV_TRY(device_, platform::GraphicsDevice::create());
    }
    QV_TRY(const auto use, use_device());
    QV_TRY(renderer_, MpvRenderer::create(mpv_, signal_, device_.get()));
    return {};
}

Result<PreviewRenderer::DeviceUse> PreviewRenderer::use_device() {
    if (!device_) return DeviceUse();
    QV_TRY(auto use, device_->use());
    return DeviceUse(std::move(use));
}

// No vsync is reported: mpv would hold back the end of a seek for it.
Result<> PreviewRenderer::turn() {
    const auto began = Clock::now();
    {
        const std::scoped_lock lock(mutex_);
        status_.drawing = true;
    }
    QV_TRY(const bool drawn, draw_if_due());
    std::shared_ptr<const Picture> picture;
    if (drawn && !plays_) {
        QV_TRY(Picture copy, read_back());
        picture = std::make_shared<const Picture>(std::move(copy));
    }
    {
        const std::scoped_lock lock(mutex_);
        status_.drawing = false;
        if (drawn) {
            ++status_.published;
            status_.picture = std::move(picture);
            status_.began = began;
            status_.published_at = Clock::now();
        }
    }
    mpv_.lib().mpv_wakeup(mpv_.handle());
    return {};
}

// Returns whether the buffer holds a new frame.
Result<bool> PreviewRenderer::draw_if_due() {
    const std::scoped_lock lock(buffer_mutex_);
    QV_TRY(const auto use, use_device());
    const bool forced = signal_.take_redraw();
    if (!renderer_->has_new_frame() && !forced) return false;
    const platform::Size size = size_;
    if (size.empty()) {
        renderer_->skip();
        return false;
    }
    QV_TRY(const auto target, with_context(canvas(size), "the preview's texture"));
    const auto drawn = renderer_->draw(target, format_);
    if (!drawn) log_preview("{}", drawn.error().message());
    return drawn == Drawn::frame;
}

Result<platform::Canvas> PreviewRenderer::canvas(platform::Size size) {
    if (device_) {
        if (!texture_ || texture_->size() != size) {
            QV_TRY(texture_, device_->create_texture(size, format_));
        }
        return platform::Canvas{.size = size, .framebuffer = device_->framebuffer(*texture_)};
    }
    const std::size_t stride = static_cast<std::size_t>(size.width) * bytes_per_pixel(format_);
    pixels_.size = size;
    pixels_.pixels.resize(stride * static_cast<std::size_t>(size.height));
    return platform::Canvas{.size = size, .pixels = pixels_.pixels, .stride = stride};
}

Result<Picture> PreviewRenderer::read_back() {
    const std::scoped_lock lock(buffer_mutex_);
    if (!texture_) return pixels_;
    QV_TRY(const auto use, use_device());
    const auto began = Clock::now();
    auto picture = device_->read(*texture_, format_);  // waits for the card, however long it takes
    if (Clock::now() - began > slow_frame)
        log_preview("the GPU did not finish a frame within {} s", slow_frame.count());
    return picture;
}

}  // namespace qv::windows
