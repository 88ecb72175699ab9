// Asking the first player: the one that owns the data folder which this window was opened from.
//
// It serves a channel of its own for each data folder. One question, one answer:
//
//     const auto channel = guest_pipe_name(home::resolve_first_player_dir());
//     QV_TRY(const auto outcome, ask_first_player(channel, request));
//     if (outcome == AskOutcome::not_asked) …  // nobody is there: do the work here
//
// Any thread may ask; it waits for the answer.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/program.h"

namespace qv::guests {

// The name of the channel on which the first player of a data folder is asked. Every user has another one,
// and so have folders that differ in letter case alone.
std::string guest_pipe_name(const std::filesystem::path& data_folder,
                            std::string_view user = platform::user_identity());

enum class AskOutcome : std::uint8_t {
    done,       // the first player did it
    not_asked,  // there is no first player that could be asked, and nothing was sent
};

// Sends one line of JSON and waits for the answer. Fails with the first player's own reason, or because it
// cannot be reached or ended before it answered. Nothing is ever sent to a player of another user.
//
// Reaching the player may take 10 seconds, and the answer for ever.
Result<AskOutcome> ask_first_player(std::string_view channel, std::string_view request);

}  // namespace qv::guests
