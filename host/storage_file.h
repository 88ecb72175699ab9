// The file in which an interface's storage lies: texts under keys, in the order in which they came.
//
//     {"format":"quorvane-2/storage","version":1,"entries":[["volume","80"], …]}
//
// Nothing here locks: those who write the file see to it that they take turns. Readers, and whoever looks
// after a crash, always see a whole file.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "platform/clock.h"
#include "platform/files.h"

namespace qv::host {

inline constexpr std::string_view storage_file_name = "localStorage.json";
inline constexpr std::string_view storage_format = "quorvane-2/storage";
inline constexpr int storage_version = 1;
inline constexpr std::uint64_t max_storage_bytes = 1'000'000'000;  // no interface keeps as much

struct HostStorageFile {
    JsonArray entries;  // with whatever others may have put there
    JsonObject others;  // further members: records of the player's own, and what this version does not know

    // An empty one when there is no file. Fails when this version could not have written it. But an editor or
    // a copy that has just emptied the file has until `edited` to write it anew, and one that has closed it
    // again 0.2 seconds at most. A disk that fails to read it has 2 seconds to come back.
    static Result<HostStorageFile> read(const std::filesystem::path& data_folder,
                                        platform::Deadline edited = std::chrono::milliseconds(200));

    // Replaces the file, for its owner alone. A failure leaves it as it was.
    Result<> write(const std::filesystem::path& data_folder, platform::ReplaceOptions options = {}) const;
};

// The text under a key, or nullptr. Of several entries with one key the first alone counts, here and below.
const std::string* find_storage_entry(const JsonArray& entries, std::string_view key);

// The JSON object that is kept as text under a key.
std::optional<JsonObject> read_storage_object(const JsonArray& entries, std::string_view key);

// Puts a text under a key where the key stands or at the end; without a text, removes the entry. False when
// nothing changed.
bool set_storage_entry(JsonArray& entries, std::string_view key, std::optional<std::string> text);

}  // namespace qv::host
