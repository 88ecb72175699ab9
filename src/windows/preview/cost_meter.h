// Measures what exact frames cost while the viewer hovers: their time, and the frames that playback drops
// beyond its usual ones. The result is a Verdict for the kind of file.
//
// Without thread or clock; one thread at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/preview/decoder_judge.h"
#include "src/windows/preview/verdict_store.h"

namespace qv::windows {

std::optional<double> median_of(std::vector<double> values);

struct DropSample {
    platform::Clock::time_point at;
    std::int64_t dropped = 0;
    std::int64_t delayed = 0;
    bool playing = false;
};
DropSample sample_playback_drops(const Mpv& playback);

// What previews are doing at a judgement.
struct PreviewActivity {
    std::optional<platform::Clock::time_point> last_use;
    double budget_ms = 0;
    bool opening = false;
    std::optional<std::string> parked_source;
    Judgement parked_judgement;
    bool final = false;  // the film ends: now or never
};

class CostMeter {
public:
    // Before each hover. Begins a measurement unless one runs or `known` leaves nothing to find out.
    void begin(const std::string& source, const std::string& kind, const std::optional<Verdict>& known,
               const DropSample& sample);
    void cancel() { pending_.reset(); }
    // The number of the measurement that runs, for `add_timing`.
    std::optional<std::uint64_t> measurement() const;
    void add_timing(std::uint64_t measurement, const FrameTiming& timing, platform::Clock::time_point now);

    // About once a second. Returns the kind and its verdict when the measurement is complete.
    std::optional<std::pair<std::string, Verdict>> judge(const DropSample& sample,
                                                         const PreviewActivity& activity);
    // For another film.
    void reset();

private:
    struct Pending {
        std::string source;
        std::string kind;
        std::optional<Verdict> known;  // then only the drops are measured
        DropSample start;
        platform::Clock::time_point last_timing;
        bool playing_throughout = false;
        std::vector<FrameTiming> timings;
    };

    void learn_usual_drops(const DropSample& sample, const PreviewActivity& activity);
    static std::optional<Verdict> speed_of(const Pending& pending, const Judgement& judgement);
    Verdict with_drops(Verdict verdict, const Pending& pending, const DropSample& sample,
                       double budget_ms) const;

    std::optional<Pending> pending_;
    std::uint64_t measurements_ = 0;
    std::optional<DropSample> last_sample_;
    // Of playing with no hover near.
    std::int64_t usual_drops_ = 0;
    double usual_seconds_ = 0;
};

}  // namespace qv::windows
