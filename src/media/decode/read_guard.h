// Ends the reading of a media input that takes too long, or reads too much without finding a packet. Closing
// the window ends every reading.
//
// The input and whoever opened it share the guard, so the verdict can be read after a failed opening too.
// Used by the thread that reads the input.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string_view>

#include "platform/clock.h"

namespace qv::media {

enum class ReadVerdict : std::uint8_t {
    no,         // not stopped
    stalled,    // over the byte budget
    late,       // past the deadline, or silent for too long
    cancelled,  // by `ReadLimits::cancelled`, or the window has closed
};
// "No", "Stalled" …, as log lines have it.
std::string_view verdict_text(ReadVerdict verdict);

struct ReadLimits {
    platform::Deadline deadline = platform::Deadline::never();
    // For the bytes between two packets, not for all of them together.
    std::uint64_t budget = std::uint64_t{256} << 20;
    std::function<bool()> cancelled;  // optional; asked often
    // How long the input may go without a byte or a packet.
    std::optional<platform::Clock::duration> idle_timeout;
};

class ReadGuard {
public:
    explicit ReadGuard(ReadLimits limits = {});

    // Checks the limits. Once true, it stays true.
    bool should_stop();
    ReadVerdict verdict() const { return verdict_; }
    std::uint64_t bytes_since_packet() const { return bytes_read_ - baseline_; }

    // For the input: its running count of bytes, and that it has found a packet.
    void note_bytes_read(std::uint64_t total);
    void note_packet();

private:
    bool is_idle_too_long();

    ReadLimits limits_;
    std::stop_token closing_;
    std::uint64_t bytes_read_ = 0;
    std::uint64_t baseline_ = 0;
    bool progressed_ = true;  // since the last check
    platform::Deadline idle_deadline_ = platform::Deadline::never();
    ReadVerdict verdict_ = ReadVerdict::no;
};

}  // namespace qv::media
