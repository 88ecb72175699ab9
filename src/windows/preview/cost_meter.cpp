#include "src/windows/preview/cost_meter.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t min_timings = 3;
constexpr auto settle_time = 1s;  // after the last timing
constexpr auto hover_aftermath = 2s;
constexpr double min_baseline_seconds = 5;
constexpr double min_excess_drops = 3;

double added_ms() {
    const double ms =
        parse_decimal(platform::environment_text("QVUI_PREVIEW_AUTO_SLOW").value_or("")).value_or(0);
    return std::isfinite(ms) ? ms : 0;
}

std::int64_t added_drops() {
    return parse_number<std::uint32_t>(platform::environment_text("QVUI_PREVIEW_AUTO_DROPS").value_or(""))
        .value_or(0);
}

std::int64_t growth(std::int64_t from, std::int64_t to) { return std::max<std::int64_t>(to - from, 0); }

}  // namespace

std::optional<double> median_of(std::vector<double> values) {
    if (values.empty()) return std::nullopt;
    std::ranges::sort(values);
    return (values[(values.size() - 1) / 2] + values[values.size() / 2]) / 2;
}

DropSample sample_playback_drops(const Mpv& playback) {
    return {platform::Clock::now(),
            playback.integer("frame-drop-count") + playback.integer("decoder-frame-drop-count"),
            playback.integer("vo-delayed-frame-count"), !playback.flag("core-idle", true)};
}

void CostMeter::begin(const std::string& source, const std::string& kind, const std::optional<Verdict>& known,
                      const DropSample& sample) {
    if (pending_ && pending_->source == source && pending_->kind == kind) return;
    pending_.reset();
    if (known && (known->drops_checked || !sample.playing)) return;
    pending_ = Pending{source, kind, known, sample, sample.at, sample.playing};
    ++measurements_;
}

std::optional<std::uint64_t> CostMeter::measurement() const {
    return pending_ ? std::optional(measurements_) : std::nullopt;
}

void CostMeter::add_timing(std::uint64_t measurement, const FrameTiming& timing,
                           platform::Clock::time_point now) {
    if (!pending_ || measurement != measurements_) return;
    pending_->timings.push_back(timing);
    pending_->last_timing = now;
}

void CostMeter::reset() {
    pending_.reset();
    last_sample_.reset();
    usual_drops_ = 0;
    usual_seconds_ = 0;
}

std::optional<std::pair<std::string, Verdict>> CostMeter::judge(const DropSample& sample,
                                                                const PreviewActivity& activity) {
    if (!pending_) learn_usual_drops(sample, activity);
    last_sample_ = sample;
    if (!pending_) return std::nullopt;
    Pending& pending = *pending_;
    if (!sample.playing) pending.playing_throughout = false;

    const Judgement judgement = activity.parked_source == pending.source
                                    ? activity.parked_judgement
                                    : Judgement{DecoderVerdict::not_judged};
    const bool unsettled = activity.opening || sample.at - pending.last_timing < settle_time ||
                           judgement.verdict == DecoderVerdict::undecided;
    if (unsettled && !activity.final) return std::nullopt;

    const auto speed = activity.opening ? std::nullopt : speed_of(pending, judgement);
    if (!speed) {
        if (activity.final || !activity.parked_source) pending_.reset();
        return std::nullopt;
    }
    std::pair result(pending.kind, with_drops(*speed, pending, sample, activity.budget_ms));
    pending_.reset();
    return result;
}

void CostMeter::learn_usual_drops(const DropSample& sample, const PreviewActivity& activity) {
    if (!last_sample_ || !last_sample_->playing || !sample.playing) return;
    if (activity.last_use && sample.at - *activity.last_use < hover_aftermath) return;
    if (sample.dropped < last_sample_->dropped) return;
    usual_drops_ += sample.dropped - last_sample_->dropped;
    usual_seconds_ += in_seconds(sample.at - last_sample_->at);
}

std::optional<Verdict> CostMeter::speed_of(const Pending& pending, const Judgement& judgement) {
    if (pending.known) return pending.known;
    if (judgement.verdict == DecoderVerdict::undecided) return std::nullopt;
    const bool hardware = judgement.verdict == DecoderVerdict::not_judged
                              ? !pending.timings.empty() && pending.timings.back().hardware
                              : judgement.verdict == DecoderVerdict::hardware;
    std::vector<double> own;
    for (const FrameTiming& timing : pending.timings) {
        if (timing.hardware == hardware) own.push_back(timing.frame_ms);
    }
    if (judgement.frame_ms.empty() && own.size() < min_timings) return std::nullopt;
    const double median = std::max(median_of(judgement.frame_ms).value_or(0), median_of(own).value_or(0));
    return Verdict{hardware, median + added_ms()};
}

Verdict CostMeter::with_drops(Verdict verdict, const Pending& pending, const DropSample& sample,
                              double budget_ms) const {
    const auto dropped = static_cast<double>(added_drops() + growth(pending.start.dropped, sample.dropped));
    const double window = in_seconds(sample.at - pending.start.at);
    const double expected =
        usual_seconds_ > 0 ? static_cast<double>(usual_drops_) / usual_seconds_ * window : 0;
    const bool has_baseline = usual_seconds_ >= min_baseline_seconds;
    verdict.drops_checked = pending.playing_throughout && (has_baseline || dropped < min_excess_drops);
    verdict.drops_tripped = pending.playing_throughout && has_baseline &&
                            dropped - expected >= std::max(expected, min_excess_drops);
    const char* untripped = verdict.drops_checked ? "Clear" : "Unjudged";
    trace_preview(
        "auto, {}: exact frame {}, {} decoder, median {:.0f} ms; window {:.1f} s {}, {:.0f} dropped ({:.1f} "
        "expected from {:.0f} s of playing with no hover), {} delayed: drops {}",
        pending.kind, verdict.allows_exact_frames(budget_ms) ? "on" : "off",
        verdict.hardware ? "hardware" : "software", verdict.median_ms, window,
        pending.playing_throughout ? "playing" : "not playing throughout", dropped, expected, usual_seconds_,
        growth(pending.start.delayed, sample.delayed), verdict.drops_tripped ? "Tripped" : untripped);
    return verdict;
}

}  // namespace qv::windows
