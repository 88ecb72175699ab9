// Calls of mpv that come back, also when mpv does not.
//
//     QV_TRY(const auto calls, lock_mpv_calls(player));
//     const int code = calls->command({"sub-add", "/share/film.srt"});
//     if (code < 0) return fail(calls->error_text(code));
//
// libmpv's own calls wait for as long as mpv does, and mpv waits without end for a disk or server that has
// gone silent: while it opens a subtitle file there, or lists the folder of a film that begins. That would
// stop the whole interface. Here a command fails after 5 s, though mpv goes on with it, and what takes mpv no
// work, such as a question or a key, after 2 s. Until mpv answers again, the next ones have only a moment.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "platform/locked.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

// Any thread, several at a time. Each returns an error code of mpv below 0, or `no_answer`.
class BoundedCalls {
public:
    static constexpr int no_answer = -1000;

    // `core` must outlive this, whose end waits for every call that has not been answered.
    explicit BoundedCalls(const Mpv& core) : core_(core) {}

    // `read` gets the value as mpv passes it.
    int get(const std::string& property, mpv_format format, const std::function<void(const void*)>& read);
    int set(const std::string& property, const std::string& value);
    // One of mpv's input commands, given word by word.
    int command(std::vector<const char*> words);

    std::string error_text(int code) const;

private:
    using Clients = std::vector<std::unique_ptr<Mpv>>;
    using Ask = std::function<int(mpv_handle* client, std::uint64_t id)>;

    int call(const Ask& ask, std::chrono::milliseconds limit, const std::function<void(const void*)>& read);
    const mpv_event* wait_for(const Mpv& client, std::uint64_t id, platform::Deadline deadline);

    const Mpv& core_;
    std::atomic<std::uint64_t> last_id_ = 0;
    std::atomic<bool> answers_ = true;
    platform::Locked<Clients> idle_;  // one for each call that has run at the same time
};

// Those of the running core, to be let go soon. Fails like lock_mpv_core.
Result<std::shared_ptr<BoundedCalls>> lock_mpv_calls(PlayerState& player);

}  // namespace qv::windows
