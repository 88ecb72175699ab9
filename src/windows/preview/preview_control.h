// The control thread of a preview core ("mpv-preview-control"), the only reader of its events.
//
// It turns each request into an exact seek. mpv does not say which seek a restart or a frame belongs to, so
// that is worked out from the order and the times of the events. Between requests it serves the DecoderJudge.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/locked.h"
#include "src/windows/preview/decoder_judge.h"
#include "src/windows/preview/frame_requests.h"
#include "src/windows/preview/preview_renderer.h"

namespace qv::windows {

// Receives each frame that answers a request, just before the answer, on the control thread.
using FrameSink = std::function<void(const platform::Picture&)>;

// The size of the frames for a film of that size on the display, after rotation.
platform::Size preview_size(platform::Size film, std::int64_t width);

class PreviewControl {
public:
    PreviewControl(Mpv& mpv, PreviewRenderer& renderer, FrameRequests& requests,
                   const PreviewCoreOptions& options, std::shared_ptr<KindVerdicts> known, FrameSink sink);

    // Until the requests are closed. After a change to them the thread must be woken with mpv_wakeup.
    void run();

    // Any thread.
    Judgement judgement() const { return judgement_.get(); }

private:
    using Time = platform::Clock::time_point;

    struct Restart {
        Time at;
        double position = 0;
        std::string decoder;
        bool render_forced = false;
    };
    // The frame that is being waited for.
    struct Wanted {
        enum class For : std::uint8_t { opening, request, judge };
        For purpose = For::opening;
        FrameRequest request;
        Time issued;
        int burst = 1;  // seeks in a row without an accepted restart
        bool passed_over_restart = false;
        std::optional<Restart> restart;
    };
    // A seek that mpv has not begun yet: a restart meanwhile belongs to an older one.
    struct QueuedSeek {
        Time sent;
        bool replied = false;
    };

    void handle(const mpv_event& event);
    void on_loaded();
    void on_restart();
    Restart read_restart() const;
    bool seek(double position);
    bool was_seek_refused();
    bool seek_is_queued();

    // These return when to look again without an event.
    platform::Deadline advance();
    platform::Deadline look_for_lost_restart(Wanted& wanted);
    platform::Deadline look_for_frame(const Wanted& wanted, Restart& restart, const RenderStatus& status);

    void begin_request(const FrameRequest& request);
    void accept(const Wanted& wanted, const Restart& restart, const RenderStatus& status);
    void carry_out(const JudgeStep& step);

    Mpv& mpv_;
    PreviewRenderer& renderer_;
    FrameRequests& requests_;
    const PreviewCoreOptions options_;
    const FrameSink sink_;
    platform::Locked<Judgement> judgement_;

    // The thread's own.
    DecoderJudge judge_;
    bool loaded_ = false;
    double film_duration_ = 0;  // mpv's own grows with each later time that it reads
    std::optional<Wanted> wanted_;
    std::optional<QueuedSeek> queued_;
    std::uint64_t seek_id_ = 0;
    std::unique_ptr<Mpv> log_;
};

}  // namespace qv::windows
