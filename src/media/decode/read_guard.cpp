#include "src/media/decode/read_guard.h"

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

bool ReadGuard::should_stop() {
    if (verdict_ != ReadVerdict::no) return true;
    if (bytes_since_packet() > limits_.budget) {
        verdict_ = ReadVerdict::stalled;
    } else if (limits_.deadline.passed()) {
        verdict_ = ReadVerdict::late;
    } else if (limits_.cancelled && limits_.cancelled()) {
        verdict_ = ReadVerdict::cancelled;
    }
    return verdict_ != ReadVerdict::no;
}

}  // namespace qv::media
