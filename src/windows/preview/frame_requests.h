// Where those who want frames meet the control thread of a preview core. Any thread.
//
// Only the newest request counts: it ends the wait for an older one with "superseded".
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/graphics.h"
#include "src/windows/preview/decoder_judge.h"

namespace qv::windows {

struct FrameRequest {
    std::uint64_t number = 0;
    double position = 0;
    platform::Clock::time_point asked_at;
};

struct ExactFrame {
    std::shared_ptr<const platform::Picture> picture;
    double time = 0;      // mpv's `time-pos`; NaN when unknown
    std::string decoder;  // mpv's `hwdec-current`
    FrameTiming timing;
    bool seek_refused = false;  // by a link's server: mpv has read on where it was
    double film_duration = 0;   // as stated when the film was opened
    bool is_older = false;      // the film ended before a frame came: the picture is of the seek before
};

class FrameRequests {
public:
    // --- For those who ask ---

    FrameRequest submit(double position);
    // "superseded" and "the preview core was closed" have the kind `cancelled`.
    Result<ExactFrame> wait_for(const FrameRequest& request, std::chrono::seconds timeout);
    // Returns when that frame was finished.
    Result<platform::Clock::time_point> wait_for_first_frame(platform::Deadline deadline,
                                                             const std::stop_token& cancel);
    // Ends every wait, now and later.
    void close();
    bool closed() const;
    bool failed() const;

    // --- For the control thread ---

    std::optional<FrameRequest> take();
    void answer(const FrameRequest& request, ExactFrame frame);
    void report_first_frame(platform::Clock::time_point at);
    // For good. The first failure is logged and kept.
    void report_failure(const Error& error);

private:
    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::uint64_t newest_ = 0;
    std::optional<FrameRequest> waiting_;
    std::uint64_t answered_ = 0;
    ExactFrame answer_;
    std::optional<platform::Clock::time_point> first_frame_;
    std::optional<Error> error_;
    bool closed_ = false;
};

}  // namespace qv::windows
