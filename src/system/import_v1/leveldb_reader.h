// Reading a LevelDB database. The library is loaded at the first call.
#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "base/result.h"

namespace qv::system {

// Visits every entry in the order of the keys. Opening a database changes its files, so `folder` must be a
// copy. Fails when it holds no database or a damaged one; a last write that a crash tore is no damage. Any
// thread; blocks on the disk.
Result<> read_leveldb(const std::filesystem::path& folder,
                      const std::function<void(std::string_view key, std::string_view value)>& visit);

}  // namespace qv::system
