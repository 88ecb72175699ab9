// Finds out whether hardware or software decoding answers exact seeks faster, by timing three with each.
//
// A state machine without libmpv, thread or clock. The core's control thread reports what happens and carries
// out the steps; each but `rest` leads to a frame, which it reports in turn.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/locked.h"

namespace qv::windows {

// For a value of mpv's `hwdec-current`.
inline bool is_hardware_decoder(std::string_view decoder) { return !decoder.empty() && decoder != "no"; }

enum class DecoderVerdict : std::uint8_t { undecided, hardware, software, not_judged };

// By kind of video, for all cores of the process.
using KindVerdicts = platform::Locked<std::map<std::string, DecoderVerdict>>;

struct Judgement {
    DecoderVerdict verdict = DecoderVerdict::undecided;
    std::vector<double> frame_ms;  // of the winner; empty unless this core has measured
};

struct FrameTiming {
    bool hardware = false;
    double seek_ms = 0;   // from the seek to mpv's restart
    double frame_ms = 0;  // from the request to the finished frame
};

struct JudgeStep {
    enum class Action : std::uint8_t { rest, seek, use_software, use_hardware };
    Action action = Action::rest;
    double position = 0;  // to seek to, or where the film stands
};

class DecoderJudge {
public:
    using Time = platform::Clock::time_point;

    DecoderJudge(bool wanted, std::shared_ptr<KindVerdicts> known);

    void on_loaded(std::string kind, double duration, bool hardware);
    // A hover has been answered, which ends the attempt that it came into.
    void on_hover(Time now, double position);
    JudgeStep on_idle(Time now);
    JudgeStep on_frame(const FrameTiming& timing);

    // When `on_idle` has something to do.
    std::optional<Time> due() const;
    const Judgement& judgement() const { return judgement_; }

private:
    enum class Phase : std::uint8_t { idle, to_hardware, hardware, to_software, software };
    struct Samples {
        double seek_ms = 0;
        std::vector<double> frame_ms;
    };

    bool pending() const { return judgement_.verdict == DecoderVerdict::undecided; }
    JudgeStep begin_samples(Phase phase, Samples& samples);
    JudgeStep seek_for(const Samples& samples) const;
    JudgeStep switch_decoder(bool software, Phase next);
    JudgeStep decide();

    const std::shared_ptr<KindVerdicts> known_;
    Judgement judgement_;
    std::string kind_;
    double duration_ = 0;
    std::optional<Time> last_hover_;
    double position_ = 0;
    Phase phase_ = Phase::idle;
    int attempts_ = 0;
    bool switched_ = false;  // to software
    Samples hardware_;
    Samples software_;
};

}  // namespace qv::windows
