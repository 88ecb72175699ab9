// Reads ZIP archives in memory (PKWARE's APPNOTE, with ZIP64): stored and deflated entries.
//
// It shows the central directory as it is written, repeated names included, and never trusts a declared
// size. Everything returned points into the archive's bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::plugins {

struct ZipDirectory {
    std::uint64_t entry_count = 0;     // as declared
    std::uint64_t archive_offset = 0;  // how many bytes stand in front of the archive
    ByteView records;                  // from the first record to the end of the file
};

Result<ZipDirectory> find_zip_directory(ByteView archive);

struct ZipEntry {
    std::string_view name;                         // any bytes
    std::optional<std::string_view> unicode_name;  // a second name, which other programs would use
    bool is_link = false;
    bool is_encrypted = false;
    std::uint16_t method = 0;
    std::uint32_t crc = 0;
    std::uint64_t compressed_size = 0;
    std::uint64_t header_offset = 0;
};

// Takes the next record off the front; nothing where the records end. Fails for one that is cut off.
Result<std::optional<ZipEntry>> take_zip_entry(ByteView& records);

// Fails with ErrorKind::too_large as soon as there is one byte more than `max_bytes`.
Result<std::string> read_zip_entry(ByteView archive, const ZipEntry& entry, std::size_t max_bytes);

}  // namespace qv::plugins
