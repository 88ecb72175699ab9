// The double-buffered swap chain behind platform/graphics.h, with what the compositor needs of it. For
// platform/linux only.
#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <semaphore>

#include "platform/graphics.h"
#include "platform/linux/gl_device.h"
#include "platform/linux/shared_pixels.h"

namespace qv::platform {

// A window's own surface, which the compositor lends to the swap chain whose frame alone fills the window. It
// is drawn into by one thread at a time: whoever holds `free`.
struct WindowSurface {
    const std::shared_ptr<gl::Group> group;
    const EGLSurface surface;
    std::binary_semaphore free{1};
};

class LinuxSwapChain final : public SwapChain {
public:
    // Whoever shows the swap chain.
    class Viewer {
    public:
        virtual ~Viewer() = default;
        // A new frame waits to be shown.
        virtual void swap_chain_presented() = 0;
        // A frame went into the lent window by itself.
        virtual void swap_chain_shown() = 0;
    };

    struct Buffer {
        std::shared_ptr<SharedPixels> memory;
        std::shared_ptr<Texture> texture;
        std::shared_ptr<const gl::Sync> drawn;  // when the texture is complete
        std::shared_ptr<const gl::Sync> read;   // when the compositor has done with it
        int readers = 0;
    };

    // The newest frame, kept from being overwritten while this lives.
    class Reading {
    public:
        Reading(std::shared_ptr<LinuxSwapChain> swap_chain, Buffer* buffer, std::uint64_t number)
            : swap_chain_(std::move(swap_chain)), buffer_(buffer), number_(number) {}
        Reading(Reading&& other) noexcept = default;
        Reading& operator=(Reading&&) = delete;
        ~Reading() {
            if (swap_chain_) swap_chain_->done_reading(*buffer_, std::move(read_));
        }
        const std::shared_ptr<SharedPixels>& memory() const { return buffer_->memory; }
        const std::shared_ptr<Texture>& texture() const { return buffer_->texture; }
        const std::shared_ptr<const gl::Sync>& drawn() const { return buffer_->drawn; }
        std::uint64_t number() const { return number_; }
        // When the card still reads the texture after this object has gone.
        void set_read(std::shared_ptr<const gl::Sync> read) { read_ = std::move(read); }

    private:
        std::shared_ptr<LinuxSwapChain> swap_chain_;
        Buffer* buffer_;
        std::uint64_t number_;
        std::shared_ptr<const gl::Sync> read_;
    };

    LinuxSwapChain(Size size, PixelFormat format, ColourSpace colours, gl::GlDevice* device,
                   std::array<Buffer, 2> buffers);
    ~LinuxSwapChain() override;

    Size size() const override { return size_; }
    PixelFormat format() const override { return format_; }
    Result<Canvas> begin() override;
    Result<> present() override;
    void on_redraw(std::function<void()> wanted) override;

    ColourSpace colours() const { return colours_; }
    // The group of a drawn swap chain, null for one in memory.
    const std::shared_ptr<gl::Group>& group() const { return group_; }
    void set_viewer(std::weak_ptr<Viewer> viewer);
    // Nothing while there is no picture.
    static std::optional<Reading> read(const std::shared_ptr<LinuxSwapChain>& swap_chain);
    // From the next `begin` on the window's surface is the canvas; null takes the offer back.
    void lend(std::shared_ptr<WindowSurface> surface);
    // Whether the newest frame went into a lent window and no buffer holds it.
    bool owes_frame();
    // Asks the owner to fill the swap chain once more.
    void ask_for_redraw();

private:
    void done_reading(Buffer& buffer, std::shared_ptr<const gl::Sync> read);
    void leave_window();

    const Size size_;
    const PixelFormat format_;
    const ColourSpace colours_;
    gl::GlDevice* const device_;  // null for a swap chain in memory
    const std::shared_ptr<gl::Group> group_;

    std::mutex mutex_;
    std::condition_variable released_;
    std::array<Buffer, 2> buffers_;
    int newest_ = -1;
    std::uint64_t number_ = 0;  // of the newest frame
    bool owes_frame_ = false;
    std::weak_ptr<Viewer> viewer_;
    std::function<void()> redraw_;
    std::shared_ptr<WindowSurface> offered_;
    std::shared_ptr<WindowSurface> window_;  // held between `begin` and `present`; the filling thread's own
};

}  // namespace qv::platform
