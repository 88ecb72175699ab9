// Plugin packages for tests, well-formed or not.
//
//     const auto package = plugin_files("demo", "1.0.0", R"("permissions": [{"name": "storage"}])");
//     platform::replace_file(folder / "demo.qvplugin", zip_of(package));
#pragma once

#include <fmt/core.h>

#include <map>
#include <string>
#include <vector>

#include "src/media/cache/little_endian.h"

namespace qv::test {

using PluginFiles = std::map<std::string, std::string>;

// `more` are further members of the manifest.
inline PluginFiles plugin_files(std::string_view id, std::string_view version = "1.0.0",
                                std::string_view more = "") {
    return {{"plugin.json", fmt::format(R"({{"id": "{}", "name": "Demo", "version": "{}", "api": 1{}{}}})",
                                        id, version, more.empty() ? "" : ", ", more)},
            {"main.js", fmt::format("// version {}", version)},
            {"locales/de.json", R"({"manifest.name": "Beispiel"})"}};
}

struct ZipItem {
    std::string name;
    std::string data;  // as it lies in the archive
    std::uint16_t method = 0;
    std::uint16_t flags = 0;
    std::uint32_t unix_mode = 0100644;
    std::string extra;
};

inline std::uint32_t zip_crc(std::string_view data) {
    std::uint32_t crc = ~0u;
    for (const std::uint8_t byte : ByteView(data)) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1) * 0xedb88320;
    }
    return ~crc;
}

// Every entry claims to be as large unpacked as it is packed.
inline std::string zip_of(const PluginFiles& files, std::vector<ZipItem> items = {}) {
    using std::uint16_t;
    using std::uint32_t;
    for (const auto& [name, content] : files) items.push_back({name, content});
    media::LittleEndianWriter entries;
    media::LittleEndianWriter directory;
    const auto size32 = [](ByteView bytes) { return static_cast<uint32_t>(bytes.size()); };
    for (const ZipItem& item : items) {
        media::LittleEndianWriter shared;
        shared.number<uint16_t>(20).number(item.flags).number(item.method).number<uint32_t>(0);
        shared.number(zip_crc(item.data)).number(size32(item.data)).number(size32(item.data));
        shared.number(static_cast<uint16_t>(item.name.size()))
            .number(static_cast<uint16_t>(item.extra.size()));
        directory.bytes("PK\1\2\x14\3").bytes(shared.written()).bytes(std::string(6, 0));
        directory.number(item.unix_mode << 16)
            .number(size32(entries.written()))
            .bytes(item.name + item.extra);
        entries.bytes("PK\3\4").bytes(shared.written()).bytes(item.name + item.extra + item.data);
    }
    const auto count = static_cast<uint16_t>(items.size());
    const uint32_t offset = size32(entries.written());
    entries.bytes(directory.written()).bytes("PK\5\6").number<uint32_t>(0).number(count).number(count);
    entries.number(size32(directory.written())).number(offset).number<uint16_t>(0);
    return std::string(entries.written().text());
}

}  // namespace qv::test
