#include "platform/linux/swap_chain.h"

#include <filesystem>
#include <system_error>
#include <utility>

namespace qv::platform {

namespace {

// A driver opens in a tenth of a second, so a machine without a card is recognised by its missing device
// file.
bool has_graphics_card() {
    std::error_code error;
    for (std::filesystem::directory_iterator entry("/dev/dri", error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().filename().string().starts_with("renderD")) return true;
    return false;
}

}  // namespace

bool SwapChain::prefers_memory() {
    static const bool card = has_graphics_card();
    if (!card) return true;
    const auto group = gl::Group::get();
    return !group || (*group)->software();
}

Result<std::shared_ptr<SwapChain>> SwapChain::in_memory(Size size) {
    std::array<LinuxSwapChain::Buffer, 2> buffers;
    for (LinuxSwapChain::Buffer& buffer : buffers) {
        QV_TRY(buffer.memory, SharedPixels::create(size));
    }
    return std::make_shared<LinuxSwapChain>(size, PixelFormat::bgra8, ColourSpace::srgb, nullptr,
                                            std::move(buffers));
}

Result<std::shared_ptr<SwapChain>> SwapChain::drawn(GraphicsDevice& device, Size size, PixelFormat format,
                                                    ColourSpace colours) {
    std::array<LinuxSwapChain::Buffer, 2> buffers;
    for (LinuxSwapChain::Buffer& buffer : buffers) {
        QV_TRY(buffer.texture, device.create_texture(size, format));
    }
    return std::make_shared<LinuxSwapChain>(size, format, colours, &dynamic_cast<gl::GlDevice&>(device),
                                            std::move(buffers));
}

LinuxSwapChain::LinuxSwapChain(Size size, PixelFormat format, ColourSpace colours, gl::GlDevice* device,
                               std::array<Buffer, 2> buffers)
    : size_(size),
      format_(format),
      colours_(colours),
      device_(device),
      group_(device ? device->group() : nullptr),
      buffers_(std::move(buffers)) {}

LinuxSwapChain::~LinuxSwapChain() {
    if (window_) window_->free.release();
}

void LinuxSwapChain::on_redraw(std::function<void()> wanted) {
    std::lock_guard lock(mutex_);
    redraw_ = std::move(wanted);
}

bool LinuxSwapChain::owes_frame() {
    std::lock_guard lock(mutex_);
    return owes_frame_;
}

void LinuxSwapChain::ask_for_redraw() {
    std::unique_lock lock(mutex_);
    const auto redraw = redraw_;
    lock.unlock();
    if (redraw) redraw();
}

void LinuxSwapChain::set_viewer(std::weak_ptr<Viewer> viewer) {
    std::lock_guard lock(mutex_);
    viewer_ = std::move(viewer);
}

void LinuxSwapChain::lend(std::shared_ptr<WindowSurface> surface) {
    std::lock_guard lock(mutex_);
    offered_ = std::move(surface);
}

std::optional<LinuxSwapChain::Reading> LinuxSwapChain::read(
    const std::shared_ptr<LinuxSwapChain>& swap_chain) {
    std::lock_guard lock(swap_chain->mutex_);
    if (swap_chain->newest_ < 0) return std::nullopt;
    Buffer& buffer = swap_chain->buffers_[static_cast<std::size_t>(swap_chain->newest_)];
    ++buffer.readers;
    return Reading(swap_chain, &buffer, swap_chain->number_);
}

void LinuxSwapChain::done_reading(Buffer& buffer, std::shared_ptr<const gl::Sync> read) {
    std::lock_guard lock(mutex_);
    if (read) buffer.read = std::move(read);
    if (--buffer.readers == 0) released_.notify_all();
}

Result<Canvas> LinuxSwapChain::begin() {
    if (device_) QV_TRY(device_->check());
    std::unique_lock lock(mutex_);
    if (window_ && window_ != offered_) leave_window();
    if (offered_ && !window_ && offered_->free.try_acquire()) {
        const auto taken = device_->set_surface(offered_->surface);
        if (taken) {
            window_ = offered_;
        } else {
            offered_->free.release();
            offered_.reset();
        }
    }
    if (window_) return Canvas{.size = size_, .upside_down = true};

    Buffer& buffer = buffers_[newest_ == 0 ? 1 : 0];
    if (!released_.wait_for(lock, std::chrono::seconds(1), [&] { return buffer.readers == 0; }))
        return fail("the compositor does not let go of a picture", ErrorKind::timed_out);
    if (!device_)
        return Canvas{.size = size_,
                      .pixels = {buffer.memory->data(), buffer.memory->bytes()},
                      .stride = buffer.memory->stride()};
    if (buffer.read) std::exchange(buffer.read, nullptr)->wait_on_card();
    return Canvas{.size = size_, .framebuffer = device_->framebuffer(*buffer.texture)};
}

void LinuxSwapChain::leave_window() {
    // This fails only on a lost card, which the next `begin` or `present` reports.
    static_cast<void>(device_->set_surface(EGL_NO_SURFACE));
    std::exchange(window_, nullptr)->free.release();
}

Result<> LinuxSwapChain::present() {
    if (device_) QV_TRY(device_->check());
    if (window_) {
        const bool shown = eglSwapBuffers(group_->display(), window_->surface) == EGL_TRUE;
        const Error error = gl::egl_error("showing a picture");
        std::unique_lock lock(mutex_);
        leave_window();
        owes_frame_ = true;  // what the buffers hold is older than what the window shows
        const auto viewer = viewer_.lock();
        lock.unlock();
        if (!shown) return fail(error);
        if (viewer) viewer->swap_chain_shown();
        return {};
    }
    auto drawn = device_ ? std::make_shared<gl::Sync>(group_) : nullptr;
    std::unique_lock lock(mutex_);
    newest_ = newest_ == 0 ? 1 : 0;
    ++number_;
    owes_frame_ = false;
    buffers_[static_cast<std::size_t>(newest_)].drawn = std::move(drawn);
    const auto viewer = viewer_.lock();
    lock.unlock();
    if (viewer) viewer->swap_chain_presented();
    return {};
}

}  // namespace qv::platform
