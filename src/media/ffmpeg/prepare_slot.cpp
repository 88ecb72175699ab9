#include "src/media/ffmpeg/prepare_slot.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "base/numbers.h"
#include "platform/interruptible.h"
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

    auto report = [sink = progress_sink_.get(), duration_s,
                   last_percent = -1](std::string_view line) mutable {
        const auto time = progress_microseconds(line);
        if (!time || !(duration_s > 0)) return;
        const double fraction = std::clamp(static_cast<double>(*time) / 1e6 / duration_s, 0.0, 1.0);
        const int percent = to_integer<int>(fraction * 100);
        if (std::exchange(last_percent, percent) == percent) return;
        if (sink) sink(fraction);
    };
    QV_TRY(const std::shared_ptr<FfmpegChild> child,
           with_context(FfmpegChild::start(std::move(command), report), "ffmpeg"));
    Child own{ticket, child->process()};
    if (!enter(own)) own.kill();
    const auto exit_code = platform::run_until_stopped(
        "ffmpeg-wait", own.killed.get_token(), killed_ffmpeg_timeout, [child] { return child->wait(); });
    if (!leave(ticket)) return fail("canceled", ErrorKind::cancelled);
    if (child->ran_out_of_space()) return fail_system(ENOSPC);
    if (exit_code == 0) return {};
    return fail(child->last_error_line().empty() ? "ffmpeg failed" : child->last_error_line());
}

void PrepareSlot::Child::kill() {
    process.kill();
    killed.request_stop();
}

bool PrepareSlot::enter(const Child& child) {
    std::optional<Child> older;
    const bool admitted = slot_.with([&](Slot& slot) {
        if (!slot.admits(child.ticket)) return false;
        slot.canceled_up_to = std::max(slot.canceled_up_to, child.ticket.serial - 1);
        older = std::exchange(slot.child, child);
        return true;
    });
    if (older) older->kill();
    return admitted;
}

bool PrepareSlot::leave(PrepareTicket ticket) {
    return slot_.with([&](Slot& slot) {
        const bool is_own = slot.child && slot.child->ticket.serial == ticket.serial;
        if (is_own) slot.child.reset();
        return is_own;
    });
}

std::optional<platform::Process> PrepareSlot::end_prepare_child() {
    auto child = slot_.with([](Slot& slot) {
        slot.canceled_up_to = std::max(slot.canceled_up_to, slot.last_serial);
        return std::exchange(slot.child, std::nullopt);
    });
    if (!child) return std::nullopt;
    child->kill();
    return child->process;
}

void PrepareSlot::close() {
    slot_.with([](Slot& slot) { slot.canceled_up_to = std::numeric_limits<std::uint64_t>::max(); });
    end_prepare_child();
}

}  // namespace qv::media
