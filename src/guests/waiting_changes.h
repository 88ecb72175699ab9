// The changes that other windows sent to this first player, on their way into its storage.
//
// Whoever sends a batch hears "saved" once it waits here. It must not be lost from then on, however this
// player ends, so every batch is a file in the folder "guest-changes" of the data folder until the interface
// has taken it over and its storage is on the disk again.
//
// Nor may a batch be applied twice, which would bring back older values. So the write that puts a batch into
// the storage file also names it there ("guestBatches"), for as long as its own file exists.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace qv::guests {

// Keeps a batch. Only after a success may its window be told that it is saved. Any thread.
Result<> queue_guest_changes(std::string changes);

// Lets the interface take over what an earlier player had kept here and could not hand over. Only while no
// other player is asked by the windows of this data folder. False when there was nothing.
bool adopt_waiting_changes();

// The batches that came since the last call, in their order, for the interface to apply at once. Call it on
// the script's thread.
std::vector<std::string> take_guest_changes();

// Writes what nobody has taken over, and then `last`, into the storage file of a data folder. To be called
// while nobody has that storage open: before the interface starts, and when it has ended and no more batches
// can come. A failure leaves everything as it was.
Result<> save_waiting_changes(const std::filesystem::path& data_folder, const Json* last = nullptr);

}  // namespace qv::guests
