#include "src/system/import_v1/leveldb_log.h"

#include <array>
#include <bit>
#include <cstdint>
#include <ranges>

namespace qv::system {
namespace {

// A record never crosses the end of a block. Its header: checksum (4 bytes), length (2), type (1).
constexpr std::size_t block_size = 32 * 1024;
constexpr std::size_t length_offset = 4;
constexpr std::size_t type_offset = 6;
constexpr std::size_t header_size = 7;

constexpr auto crc32c_table = [] {
    constexpr std::uint32_t polynomial = 0x82f63b78;  // Castagnoli's, reflected
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t byte = 0; byte < table.size(); ++byte) {
        table[byte] = byte;
        for (int bit = 0; bit < 8; ++bit) table[byte] = (table[byte] >> 1) ^ ((table[byte] & 1) * polynomial);
    }
    return table;
}();

// CRC-32C in the masked form that LevelDB stores.
std::uint32_t checksum(std::string_view bytes) {
    constexpr std::uint32_t mask_delta = 0xa282ead8;
    std::uint32_t crc = ~0U;
    for (const char byte : bytes)
        crc = (crc >> 8) ^ crc32c_table[(crc ^ static_cast<std::uint8_t>(byte)) & 0xff];
    return std::rotr(~crc, 15) + mask_delta;
}

std::uint32_t little_endian(std::string_view bytes) {
    std::uint32_t number = 0;
    for (const char byte : std::views::reverse(bytes)) number = number << 8 | static_cast<std::uint8_t>(byte);
    return number;
}

// The checksum covers the type and the data, but not the length.
bool checksum_fits(std::string_view record) {
    return record.size() >= header_size &&
           little_endian(record.substr(0, length_offset)) == checksum(record.substr(type_offset));
}

// Of the record at the start, with its header.
std::size_t announced_size(std::string_view bytes) {
    if (bytes.size() < header_size) return header_size;
    return header_size + little_endian(bytes.substr(length_offset, type_offset - length_offset));
}

bool starts_with_record(std::string_view bytes) {
    const std::size_t size = announced_size(bytes);
    return size <= bytes.size() && checksum_fits(bytes.substr(0, size));
}

// `rest` reaches from a bad record to the end of the file.
bool is_torn_end(std::string_view rest) {
    const std::size_t written = rest.find_last_not_of('\0') + 1;
    if (written > block_size || written >= announced_size(rest)) return false;
    // It only seems cut off when its length is damaged. Then it is whole, or further records follow.
    if (checksum_fits(rest)) return false;
    for (std::size_t offset = header_size; offset < written; ++offset) {
        if (starts_with_record(rest.substr(offset, block_size))) return false;
    }
    return true;
}

}  // namespace

std::optional<std::size_t> intact_log_size(std::string_view log) {
    for (std::size_t offset = 0; offset < log.size();) {
        const std::size_t left_in_block = block_size - offset % block_size;
        const std::string_view rest = log.substr(offset);
        if (left_in_block < header_size) {
            offset += left_in_block;  // padding
        } else if (starts_with_record(rest.substr(0, left_in_block))) {
            offset += announced_size(rest);
        } else {
            return is_torn_end(rest) ? std::optional(offset) : std::nullopt;
        }
    }
    return log.size();
}

}  // namespace qv::system
