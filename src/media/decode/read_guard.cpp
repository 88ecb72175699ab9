#include "src/media/decode/read_guard.h"

#include <utility>

#include "host/event_sink.h"

namespace qv::media {

std::string_view verdict_text(ReadVerdict verdict) {
    switch (verdict) {
        case ReadVerdict::no: return "No";
        case ReadVerdict::stalled: return "Stalled";
        case ReadVerdict::late: return "Late";
        case ReadVerdict::cancelled: return "Cancelled";
    }
    std::unreachable();
}

ReadGuard::ReadGuard(ReadLimits limits) : limits_(std::move(limits)), closing_(host::closing_token()) {}

bool ReadGuard::should_stop() {
    if (verdict_ != ReadVerdict::no) return true;
    if (bytes_since_packet() > limits_.budget) {
        verdict_ = ReadVerdict::stalled;
    } else if (limits_.deadline.passed() || is_idle_too_long()) {
        verdict_ = ReadVerdict::late;
    } else if (closing_.stop_requested() || (limits_.cancelled && limits_.cancelled())) {
        verdict_ = ReadVerdict::cancelled;
    }
    return verdict_ != ReadVerdict::no;
}

void ReadGuard::note_bytes_read(std::uint64_t total) {
    if (std::exchange(bytes_read_, total) != total) progressed_ = true;
}

void ReadGuard::note_packet() {
    baseline_ = bytes_read_;
    progressed_ = true;
}

bool ReadGuard::is_idle_too_long() {
    if (!limits_.idle_timeout) return false;
    if (!std::exchange(progressed_, false)) return idle_deadline_.passed();
    idle_deadline_ = *limits_.idle_timeout;
    return false;
}

}  // namespace qv::media
