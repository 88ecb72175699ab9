// dht.json on the disk: how a node keeps its id, port, contacts and stored peers across runs.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "engine/dht/dht_node.h"

namespace qv::dht {

Result<std::filesystem::path> default_dht_state_path();

// Makes the file's folder, and reads the file. Nothing when it is missing or, with a warning, damaged.
// Blocks.
Result<std::optional<StoredDht>> read_state_file(const std::filesystem::path& file, TimePoint now);

// Replaces the file after each interval; a failure is logged and leaves the old file. Never ends.
net::Task<> dump_dht_state_task(std::shared_ptr<DhtNode> node, std::filesystem::path file,
                                net::Clock::duration interval);

}  // namespace qv::dht
