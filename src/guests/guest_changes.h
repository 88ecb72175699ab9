// How a window that another player opened keeps what the viewer changed in it.
//
// Its interface gathers the changes of its storage in batches, JSON objects with a rising number "n". Each is
// left for the first player (src/guests/waiting_changes.h), whose interface is told and has the last word;
// when no first player runs, it goes into the storage file of its data folder.
#pragma once

#include <functional>
#include <string>

#include "base/result.h"

namespace qv::guests {

// Batches count in the order of these calls; each returns the work that saves its own, which blocks and may
// run on any thread, beside that of others. Success means that the changes outlive a crash of any player; one
// that does not look, because it is frozen or just starting, finds them later. A batch whose number is not
// above that of the last one saved counts as saved. Fails with "not a window opened by another" in a first
// player.
std::move_only_function<Result<>()> send_guest_changes(std::string changes);

// The same at once, for a window that closes. On a disk that does not answer it fails after 3 s, and the
// changes are still saved if the disk answers before this process ends.
Result<> save_guest_changes_now(std::string changes);

}  // namespace qv::guests
