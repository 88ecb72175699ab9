// The one ffmpeg that prepares something for a receiver. The newest preparation wins; there is no queue.
//
//     const PrepareTicket ticket = slot.take_ticket();                 // when the preparation is asked for
//     QV_TRY(slot.run_ffmpeg_child(command, duration, ticket));        // later, on the blocking pool
//
// Any thread. Only run_ffmpeg_child blocks.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>

#include "base/result.h"
#include "platform/locked.h"
#include "platform/processes.h"

namespace qv::media {

// How long a killed ffmpeg is waited for. One that reads from a silent disk ends, and gives back what it has,
// only when that answers.
inline constexpr std::chrono::seconds killed_ffmpeg_timeout{3};

struct PrepareTicket {
    std::uint64_t serial = 0;  // a later one is higher
};

class PrepareSlot {
public:
    // Receives the fraction that is done, 0 to 1, whenever its whole percentage changes. Any thread.
    using ProgressSink = std::function<void(double fraction)>;

    void set_progress_sink(ProgressSink sink) { progress_sink_.set(std::move(sink)); }

    PrepareTicket take_ticket();
    // Fails with "canceled" too.
    Result<> check(PrepareTicket ticket) const;

    // Runs the command to its end, in place of an older preparation's. `duration_s` is the length of the
    // media; without one no progress is reported. Fails with "canceled", "ffmpeg: " and the system's words,
    // those for a full disk, ffmpeg's last error line, or "ffmpeg failed".
    Result<> run_ffmpeg_child(platform::Command command, double duration_s, PrepareTicket ticket);

    // Cancels every ticket taken so far and kills the child. Returns it, for whoever wants to await its end.
    std::optional<platform::Process> end_prepare_child();

    // At exit: the same, and for every later ticket too.
    void close();

private:
    struct Child {
        PrepareTicket ticket;
        platform::Process process;
        std::stop_source killed{};

        void kill();
    };
    struct Slot {
        std::uint64_t last_serial = 0;
        std::uint64_t canceled_up_to = 0;
        std::optional<Child> child;

        bool admits(PrepareTicket ticket) const {
            return ticket.serial > canceled_up_to && !(child && child->ticket.serial > ticket.serial);
        }
    };

    bool enter(const Child& child);
    bool leave(PrepareTicket ticket);  // false when the child was taken away meanwhile

    platform::Locked<Slot> slot_;
    platform::Locked<ProgressSink> progress_sink_;
};

}  // namespace qv::media
