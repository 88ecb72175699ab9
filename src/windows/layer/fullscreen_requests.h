// The interface's wishes for fullscreen, carried out one at a time. A wish that comes during a change
// replaces any that waits.
#pragma once

#include <optional>
#include <string_view>

namespace qv::windows {

// `actual` is whether the window is fullscreen now. The answers are those of `fsRequest` and `fsNext`.
class FullscreenRequests {
public:
    // "enter" or "exit" for a change to carry out, "queued" during another, "none" when nothing is to do.
    std::string_view request(bool on, bool actual) {
        wanted_ = on;
        return changing_ ? "queued" : next(actual);
    }
    // After each change: the next one, or "none".
    std::string_view next(bool actual) {
        if (wanted_ == actual) wanted_.reset();
        changing_ = wanted_.has_value();
        return !wanted_ ? "none" : *wanted_ ? "enter" : "exit";
    }

    // The state that the changes lead to; nothing while there is none.
    std::optional<bool> target() const { return wanted_; }

private:
    std::optional<bool> wanted_;
    bool changing_ = false;
};

}  // namespace qv::windows
