// Video filters for what mpv's software renderer cannot do itself: it cannot rotate a frame, shows HDR films
// far too bright, and ignores the viewer's brightness, contrast and so on.
//
// The filters stand at the end of mpv's list `vf`, and only while they are needed. A thread ("mpv-filters")
// watches that list and puts them back, whoever has changed it and in whatever way. Until then a rotated
// frame may reach the renderer, which withholds it (src/windows/render/software_renderer.h).
//
// MpvRenderer keeps these filters for every core that it renders in memory.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

class SoftwareFilters {
public:
    // `core` must outlive the result.
    static Result<std::unique_ptr<SoftwareFilters>> start(const Mpv& core);
    ~SoftwareFilters();

    // Does at once what the thread would do soon. Waits for mpv, so not on the render thread.
    void update_now();

private:
    using Filters = std::vector<std::string>;  // each as it stands in `vf`

    explicit SoftwareFilters(std::unique_ptr<Mpv> client) : mpv_(std::move(client)) {}

    void run();
    void update();
    Filters current() const;
    Filters wanted(const Filters& current) const;
    bool change(const char* operation, const Filters& filters) const;
    void refresh_last_frame();

    const std::unique_ptr<Mpv> mpv_;
    std::stop_source stop_;

    std::mutex mutex_;           // makes updates take turns; guards the following
    std::int64_t rotation_ = 0;  // of the decoded frames, in degrees clockwise
    std::string transfer_;       // theirs, and the next
    bool is_full_range_ = false;
    Filters asked_;                                 // what was last added
    std::optional<Filters> installed_ = Filters();  // the same as mpv prints it; nothing when it went missing
    bool frame_is_stale_ = false;

    std::jthread thread_;
};

// Whether an HDR film's frame, as mpv's log describes it ("1280x720 yuv420p10 bt.2020-ncl/…"), has not passed
// these filters.
bool has_yet_to_be_toned(std::string_view frame);

// The value of a property as the interface sees it: `vf` without these and the one that crops.
Json without_software_filters(std::string_view property, Json value);

}  // namespace qv::windows
