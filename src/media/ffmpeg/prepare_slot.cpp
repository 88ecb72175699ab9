#include "src/media/ffmpeg/prepare_slot.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "base/numbers.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::media {

PrepareTicket PrepareSlot::take_ticket() {
    return {slot_.with([](Slot& slot) { return ++slot.last_serial; })};
}

Result<> PrepareSlot::check(PrepareTicket ticket) const {
    if (!slot_.get().admits(ticket)) return fail("canceled", ErrorKind::cancelled);
    return {};
}

Result<> PrepareSlot::run_ffmpeg_child(platform::Command command, double duration_s, PrepareTicket ticket) {
    QV_TRY(check(ticket));

    auto report = [this, duration_s, last_percent = -1](std::string_view line) mutable {
        const auto time = progress_microseconds(line);
        if (!time || !(duration_s > 0)) return;
        const double fraction = std::clamp(static_cast<double>(*time) / 1e6 / duration_s, 0.0, 1.0);
        const int percent = to_integer<int>(fraction * 100);
        if (std::exchange(last_percent, percent) == percent) return;
        if (const ProgressSink sink = progress_sink_.get()) sink(fraction);
    };
    QV_TRY(const auto child, with_context(FfmpegChild::start(std::move(command), report), "ffmpeg"));
    if (!enter(ticket, child->process())) child->process().kill();
    const int exit_code = child->wait();
    if (!leave(ticket)) return fail("canceled", ErrorKind::cancelled);
    if (child->ran_out_of_space()) return fail_system(ENOSPC);
    if (exit_code == 0) return {};
    return fail(child->last_error_line().empty() ? "ffmpeg failed" : child->last_error_line());
}

bool PrepareSlot::enter(PrepareTicket ticket, const platform::Process& child) {
    std::optional<platform::Process> older;
    const bool admitted = slot_.with([&](Slot& slot) {
        if (!slot.admits(ticket)) return false;
        older = std::exchange(slot.child, child);
        slot.child_serial = ticket.serial;
        return true;
    });
    if (older) older->kill();
    return admitted;
}

bool PrepareSlot::leave(PrepareTicket ticket) {
    return slot_.with([&](Slot& slot) {
        const bool is_own = slot.child && slot.child_serial == ticket.serial;
        if (is_own) slot.child.reset();
        return is_own;
    });
}

std::optional<platform::Process> PrepareSlot::end_prepare_child() {
    auto child = slot_.with([](Slot& slot) {
        slot.canceled_up_to = std::max(slot.canceled_up_to, slot.last_serial);
        return std::exchange(slot.child, std::nullopt);
    });
    if (child) child->kill();
    return child;
}

void PrepareSlot::close() {
    slot_.with([](Slot& slot) { slot.canceled_up_to = std::numeric_limits<std::uint64_t>::max(); });
    end_prepare_child();
}

}  // namespace qv::media
