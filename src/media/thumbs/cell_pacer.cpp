#include "src/media/thumbs/cell_pacer.h"

#include <algorithm>
#include <utility>

namespace qv::media {
namespace {

using namespace std::chrono_literals;
using Duration = platform::Clock::duration;

constexpr Duration power_query_interval = 10s;
constexpr Duration min_pause = 5ms;
constexpr Duration max_mains_pause = 120ms;
constexpr Duration max_battery_pause = 2s;
constexpr Duration first_save_interval = 15s;
constexpr Duration max_save_interval = 60s;

}  // namespace

CellPacer::CellPacer(Clock::time_point start, std::function<bool()> on_battery)
    : ask_on_battery_(std::move(on_battery)), last_save_(start), save_interval_(first_save_interval) {}

Duration CellPacer::pause_after(Clock::time_point began, Clock::time_point ended) {
    if (!power_asked_ || ended - *power_asked_ >= power_query_interval) {
        on_battery_ = ask_on_battery_();
        power_asked_ = ended;
    }
    const Duration work = ended - began;
    return on_battery_ ? std::clamp(2 * work, min_pause, max_battery_pause)
                       : std::clamp(work / 3, min_pause, max_mains_pause);
}

bool CellPacer::take_due_save(Clock::time_point now) {
    if (now - last_save_ < save_interval_) return false;
    last_save_ = now;
    save_interval_ = std::min(2 * save_interval_, max_save_interval);
    return true;
}

}  // namespace qv::media
