#include "src/windows/preview/decoder_judge.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using Action = JudgeStep::Action;

constexpr std::array offsets{0.0, 0.83, 1.71};  // in seconds from the hovered time
constexpr double end_margin = 0.2;
constexpr auto quiet_time = 150ms;
constexpr int max_attempts = 4;
constexpr double software_must_beat = 0.85;  // of the hardware's time

}  // namespace

DecoderJudge::DecoderJudge(bool wanted, std::shared_ptr<KindVerdicts> known) : known_(std::move(known)) {
    if (!wanted) judgement_.verdict = DecoderVerdict::not_judged;
}

void DecoderJudge::on_loaded(std::string kind, double duration, bool hardware) {
    if (!pending()) return;
    kind_ = std::move(kind);
    duration_ = duration;
    judgement_.verdict =
        hardware ? known_->with([&](auto& known) { return known[kind_]; }) : DecoderVerdict::not_judged;
}

void DecoderJudge::on_hover(Time now, double position) {
    last_hover_ = now;
    position_ = position;
    phase_ = Phase::idle;
}

std::optional<DecoderJudge::Time> DecoderJudge::due() const {
    if (!pending() || !last_hover_) return std::nullopt;
    return *last_hover_ + quiet_time;
}

JudgeStep DecoderJudge::on_idle(Time now) {
    if (judgement_.verdict == DecoderVerdict::software && !switched_)
        return switch_decoder(true, Phase::idle);
    if (pending() && attempts_ >= max_attempts) {
        judgement_.verdict = DecoderVerdict::not_judged;
        return switched_ ? switch_decoder(false, Phase::idle) : JudgeStep();
    }
    if (const auto at = due(); !at || now < *at) return {};
    ++attempts_;
    return switched_ ? switch_decoder(false, Phase::to_hardware) : begin_samples(Phase::hardware, hardware_);
}

JudgeStep DecoderJudge::on_frame(const FrameTiming& timing) {
    if (phase_ == Phase::idle) return {};
    if (phase_ == Phase::to_hardware) return begin_samples(Phase::hardware, hardware_);
    if (phase_ == Phase::to_software) return begin_samples(Phase::software, software_);
    const bool hardware = phase_ == Phase::hardware;
    if (hardware && !timing.hardware) {
        judgement_.verdict = DecoderVerdict::not_judged;
        phase_ = Phase::idle;
        return {};
    }
    Samples& samples = hardware ? hardware_ : software_;
    samples.seek_ms += timing.seek_ms;
    samples.frame_ms.push_back(timing.frame_ms);
    if (samples.frame_ms.size() < offsets.size()) return seek_for(samples);
    return hardware ? switch_decoder(true, Phase::to_software) : decide();
}

JudgeStep DecoderJudge::begin_samples(Phase phase, Samples& samples) {
    phase_ = phase;
    samples = {};
    return seek_for(samples);
}

JudgeStep DecoderJudge::seek_for(const Samples& samples) const {
    const double offset = offsets[samples.frame_ms.size()];
    const bool past_end = duration_ > 0 && position_ + offset > duration_ - end_margin;
    return {Action::seek, past_end ? std::max(position_ - offset, 0.0) : position_ + offset};
}

JudgeStep DecoderJudge::switch_decoder(bool software, Phase next) {
    switched_ = software;
    phase_ = next;
    return {software ? Action::use_software : Action::use_hardware, position_};
}

JudgeStep DecoderJudge::decide() {
    const bool software_wins = software_.seek_ms < software_must_beat * hardware_.seek_ms;
    judgement_.verdict = software_wins ? DecoderVerdict::software : DecoderVerdict::hardware;
    judgement_.frame_ms = (software_wins ? software_ : hardware_).frame_ms;
    known_->with([&](auto& known) { known[kind_] = judgement_.verdict; });
    trace_preview("{}: hardware {:.1f} ms, software {:.1f} ms over {} seeks from {:.3f}", kind_,
                  hardware_.seek_ms, software_.seek_ms, offsets.size(), position_);
    phase_ = Phase::idle;
    return software_wins ? JudgeStep() : switch_decoder(false, Phase::idle);
}

}  // namespace qv::windows
