// Hands the glass (host/picture_surface.h) a copy of the lower strip of each frame.
//
//     pass.backdrop_read_copy(canvas, format);          // after mpv has drawn
//     const auto held = pass.glass_sync_present();      // glass and picture change in one frame
//     QV_TRY(swap_chain.present());
//
// While no glass is placed a copy is made only now and then, so that there is one when it appears. A failure
// costs that frame's copy and a line in the log. Belongs to the render thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "host/picture_surface.h"
#include "src/windows/backdrop/glass_settings.h"
#include "src/windows/backdrop/shrinker.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

// The rows at the bottom of the view's source that a strip of this height needs, in steps of 32; all of them
// when little would be left out, or the height is 0.
platform::Rect backdrop_strip(const PictureView& view, std::uint32_t height);

class BackdropPass {
public:
    // Null when there is no glass: in another mode or route, or in a window without pictures.
    static std::unique_ptr<BackdropPass> create(PlayerState& player, platform::GraphicsDevice* device);
    // The glass shows nothing any more.
    ~BackdropPass();

    // Once a turn, with the swap chain that is shown, or none. Whether the glass needs the present frame
    // drawn once more.
    bool tend_backdrop_reader(const platform::SwapChain* swap_chain);
    void backdrop_read_copy(const platform::Canvas& canvas, platform::PixelFormat format);
    // Presents the copy, if one was made. Keep the lock until the frame is presented and shown.
    [[nodiscard]] std::unique_lock<std::mutex> glass_sync_present();

private:
    using Time = platform::Clock::time_point;

    // A copy is out of date when one of these changes.
    struct PictureParams {
        PictureView view;
        platform::Size size;
        platform::PixelFormat format{};
        std::uint32_t strip = 0;
        bool operator==(const PictureParams&) const = default;
    };
    struct Copy {
        PictureParams params;
        platform::Picture picture;
        host::Place place;
        bool drawn_into_window = false;
        std::optional<std::string> unread_reason;  // of a copy for which no glass is placed
    };
    struct BackdropStats {
        std::uint64_t copies = 0;
        std::uint64_t unread = 0;
        std::uint64_t present_errors = 0;
        std::uint64_t sync_waits = 0;
        std::uint64_t unheld = 0;
        double copy_ms = 0;
        double sync_ms = 0;
        std::size_t ring_bytes = 0;
    };

    BackdropPass(PlayerState& player, host::Window& window, platform::GraphicsDevice* device);
    std::optional<PictureParams> params_of(platform::Size size, platform::PixelFormat format) const;
    std::optional<std::string> reason_for_unread_copy(const PictureParams& params, Time now,
                                                      std::optional<Time> last_frame) const;
    void note_reading(bool read);
    Result<Copy> render_backdrop(const platform::Canvas& canvas, const PictureParams& params);
    bool holds_compositor_for(const Copy& copy);
    void hand_over(const Copy& copy);
    void log_failure(const Error& error);
    std::string backdrop_stats_text() const;

    PlayerState& player_;
    platform::Composition& composition_;
    host::PictureSurface& surface_;
    const GlassSettings settings_ = GlassSettings::from_environment();
    Shrinker shrinker_;

    std::optional<Copy> pending_;        // made and not yet presented
    std::optional<PictureParams> kept_;  // of the copy that the surface has
    bool copying_ = false;
    bool skipped_ = false;  // the last frame was not copied
    bool failed_ = false;   // its copy failed, and would again
    std::optional<Time> last_frame_;
    Time last_copy_;
    platform::Size ring_size_;
    int logged_lines_ = 0;
    BackdropStats stats_;
};

}  // namespace qv::windows
