// The render thread of a preview core ("mpv-preview-render").
//
// It draws each frame into a buffer of its own, in memory or on the graphics card, and publishes a copy in
// memory, which never changes. After each it wakes the reader of the core's events. Any thread.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>

#include "src/windows/preview/preview_options.h"
#include "src/windows/render/mpv_renderer.h"

namespace qv::windows {

struct RenderStatus {
    std::uint64_t published = 0;
    // The newest frame: bgra8, or rgb10a2 for HDR10. A stand-in for playback makes no copies.
    std::shared_ptr<const platform::Picture> picture;
    platform::Clock::time_point began;  // when the thread woke for it
    platform::Clock::time_point published_at;
    bool drawing = false;  // a newer one is under way
    bool ready = false;    // the render context exists
    std::optional<Error> error;
};

class PreviewRenderer {
public:
    // Waits until the render context exists. `mpv` must outlive the result.
    static Result<std::unique_ptr<PreviewRenderer>> start(Mpv& mpv, const PreviewCoreOptions& options,
                                                          platform::Deadline deadline,
                                                          const std::stop_token& cancel);
    // Frees the render context.
    ~PreviewRenderer();

    // Frames are skipped until there is a size.
    void set_size(platform::Size size) { size_ = size; }
    void force_render() { signal_.notify(Redraw::yes); }
    void update_filters() { renderer_->update_filters(); }

    RenderStatus status() const;
    // Copies what was drawn last into memory.
    Result<platform::Picture> read_back();
    std::string device_name() const { return device_ ? device_->name() : "in memory"; }

private:
    using DeviceUse = std::optional<platform::GraphicsDevice::Use>;

    PreviewRenderer(Mpv& mpv, const PreviewCoreOptions& options);

    void run();
    Result<> open();
    Result<> turn();
    Result<bool> draw_if_due();
    Result<platform::Canvas> canvas(platform::Size size);
    Result<DeviceUse> use_device();

    Mpv& mpv_;
    const bool in_memory_;
    const bool plays_;
    const platform::PixelFormat format_;
    std::atomic<platform::Size> size_;
    RenderSignal signal_;
    std::atomic<bool> stopping_ = false;

    // Set before `ready`.
    std::shared_ptr<platform::GraphicsDevice> device_;
    std::unique_ptr<MpvRenderer> renderer_;

    std::mutex buffer_mutex_;  // makes drawing and reading take turns; taken before the device
    platform::Picture pixels_;
    std::shared_ptr<platform::Texture> texture_;

    mutable std::mutex mutex_;
    std::condition_variable_any started_;
    RenderStatus status_;

    std::jthread thread_;
};

}  // namespace qv::windows
