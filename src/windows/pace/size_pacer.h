// How many refreshes of the display, the slot, each step of an edge drag gets, so that the steps come evenly.
// The slot follows what the last steps cost; once it has risen it does not fall again in that drag.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace qv::windows {

class SizePacer {
public:
    using Duration = std::chrono::duration<double, std::milli>;

    void begin_drag() {
        raised_ = false;
        first_step_ = true;
    }
    // Takes the cost of a step, and returns how long after that step's start the next one may be taken.
    // Nothing for a step that is not sampled: the first of a drag, and one that something else held up.
    std::optional<Duration> probe_composition_timing(Duration cost, Duration period);
    // 0 until enough steps are known.
    std::uint32_t slot() const { return slot_; }

private:
    std::uint32_t wanted_slot(Duration period) const;

    std::array<Duration, 24> costs_{};
    std::size_t count_ = 0;
    std::uint32_t slot_ = 0;
    bool raised_ = false;
    bool first_step_ = true;
};

}  // namespace qv::windows
