// The previous interface's settings, as its web view kept them in the database of its local storage.
//
//     key      "_", the page's origin, a zero byte, the setting's name as an encoded string
//     value    an encoded string
//
// An encoded string is the byte 0 and UTF-16LE, or the byte 1 and Latin-1.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace qv::system {

// A setting's name, which begins with "quorvane.", and its value. What they mean is up to the interface.
using WebStorageEntry = std::pair<std::string, std::string>;

// Nothing when the bytes are no encoded string.
std::optional<std::string> decode_web_storage_string(std::string_view bytes);

// Picks the settings out of a database's entries.
class WebStorageParser {
public:
    // Skips whatever is no setting.
    void add(std::string_view key, std::string_view value);

    // The settings of the interface's origin, in the order in which they were added. When that has none,
    // those of the origin with the most.
    std::vector<WebStorageEntry> finish() &&;

private:
    std::map<std::string, std::vector<WebStorageEntry>> by_origin_;
};

// The settings in a COPY of a database (see leveldb_reader.h). Errors begin with "leveldb: ".
Result<std::vector<WebStorageEntry>> read_webview_local_storage(const std::filesystem::path& folder);

}  // namespace qv::system
