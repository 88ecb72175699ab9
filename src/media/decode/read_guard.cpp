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
    } else if (limits_.deadline.passed()) {
        verdict_ = ReadVerdict::late;
    } else if (closing_.stop_requested() || (limits_.cancelled && limits_.cancelled())) {
        verdict_ = ReadVerdict::cancelled;
    }
    return verdict_ != ReadVerdict::no;
}

}  // namespace qv::media
