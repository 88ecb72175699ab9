// Saving a file beside others without ever replacing one.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::media {

// Writes a new file into the folder and returns its path: "STEM.EXTENSION", or else the first free one of
// "STEM (2).EXTENSION" to "STEM (99).EXTENSION". Stem and extension may come from outside: a name that is not
// one plain component fails with "not a file name". A failure leaves no file. Any thread; blocks on the disk.
Result<std::filesystem::path> save_under_free_name(const std::filesystem::path& folder, std::string_view stem,
                                                   std::string_view extension, ByteView content);

// For a file that has yet to come, and costs something: fails where the folder would not take one of that
// size and name, as on a full disk. Writes one and deletes it; only a crash leaves it, hidden.
Result<> try_saving(const std::filesystem::path& folder, std::string_view stem, std::string_view extension,
                    std::size_t size);

}  // namespace qv::media
