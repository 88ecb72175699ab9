#include "src/system/import_v1/web_storage.h"

#include "base/text.h"
#include "src/system/import_v1/leveldb_reader.h"

namespace qv::system {
namespace {

constexpr char utf16_mark = 0;
constexpr char latin1_mark = 1;
constexpr std::string_view setting_prefix = "quorvane.";
// The web view served the interface from a host in this domain (RFC 6761).
constexpr std::string_view interface_domain = ".localhost";

}  // namespace

std::optional<std::string> decode_web_storage_string(std::string_view bytes) {
    if (bytes.starts_with(latin1_mark)) return decode_latin1(bytes.substr(1));
    if (!bytes.starts_with(utf16_mark)) return std::nullopt;
    bytes.remove_prefix(1);
    bytes.remove_suffix(bytes.size() % 2);
    return decode_utf16le(bytes);
}

void WebStorageParser::add(std::string_view key, std::string_view value) {
    const std::size_t origin_end = key.find('\0');
    if (!key.starts_with('_') || origin_end == std::string_view::npos) return;
    auto name = decode_web_storage_string(key.substr(origin_end + 1));
    if (!name || !name->starts_with(setting_prefix)) return;
    auto text = decode_web_storage_string(value);
    if (!text) return;
    by_origin_[lossy_utf8(key.substr(1, origin_end - 1))].emplace_back(*std::move(name), *std::move(text));
}

std::vector<WebStorageEntry> WebStorageParser::finish() && {
    std::vector<WebStorageEntry> largest;
    for (auto& [origin, entries] : by_origin_) {
        if (origin.contains(interface_domain)) return std::move(entries);
        if (entries.size() >= largest.size()) largest = std::move(entries);
    }
    return largest;
}

Result<std::vector<WebStorageEntry>> read_webview_local_storage(const std::filesystem::path& folder) {
    WebStorageParser parser;
    const auto add = [&](std::string_view key, std::string_view value) { parser.add(key, value); };
    QV_TRY(with_context(read_leveldb(folder, add), "leveldb"));
    return std::move(parser).finish();
}

}  // namespace qv::system
