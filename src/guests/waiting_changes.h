// The changes that further windows send to the first player, on their way into its storage.
//
// A window leaves each batch as a file in the folder "guest-changes" of that player's data folder. It is safe
// from then on, however anybody ends: the file stays until the storage on the disk has the changes. The first
// player watches the folder, and its interface takes them over at once. Where no player runs, the window puts
// them into the storage file itself, and what still waits when a player starts or ends gets there then.
//
// Nor may a batch be applied twice, which would bring back older values. So the write that puts a batch into
// the storage file also names its file there ("guestBatches"), for as long as that exists. No two batches
// ever have the same name, and the names are in the order in which the batches were left.
//
// Changes that two windows make to the same setting at the same moment, up to a tenth of a second apart, have
// no order: either value may stay.
#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"

namespace qv::guests {

// Leaves a batch for the player of a data folder, whether it runs or not. Any process, any thread.
Result<> leave_guest_changes(const std::filesystem::path& data_folder, const std::string& changes);

// Queues what waits in the data folder of this player, and what arrives there until the stop, for its
// interface to take over; `notify` is called each time. Give it a thread of its own. Of several players that
// share the folder, as development runs may, one at a time does this.
void queue_guest_changes(const std::function<void()>& notify, const std::stop_token& stop);

// The batches that were queued since the last call, in their order, for the interface to apply at once. Call
// it on the script's thread.
std::vector<std::string> take_guest_changes();

// Writes what nobody has taken over into the storage file of a data folder. To be called while nobody has
// that storage open: before the interface starts, and when it has ended. A failure leaves everything as it
// was.
Result<> save_waiting_changes(const std::filesystem::path& data_folder);

}  // namespace qv::guests
