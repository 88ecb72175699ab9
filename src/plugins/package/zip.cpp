#include "src/plugins/package/zip.h"

#define ZLIB_CONST
#include <fmt/core.h>
#include <zlib.h>

#include <array>
#include <memory>

#include "src/media/cache/little_endian.h"

namespace qv::plugins {
namespace {

using Reader = media::LittleEndianReader;
using std::uint16_t;
using std::uint32_t;
using std::uint64_t;

constexpr std::string_view local_signature = "PK\3\4";
constexpr std::string_view record_signature = "PK\1\2";
constexpr std::string_view end_signature = "PK\5\6";
constexpr std::string_view end64_signature = "PK\6\6";
constexpr std::string_view locator_signature = "PK\6\7";
constexpr std::size_t record_size = 46;
constexpr std::size_t end_size = 22;
constexpr std::size_t locator_size = 20;

constexpr uint16_t zip64_field = 0x0001;
constexpr uint16_t unicode_path_field = 0x7075;
constexpr uint32_t see_zip64 = 0xffffffff;
constexpr uint16_t stored = 0;
constexpr uint16_t deflated = 8;
constexpr uint32_t unix_type_mask = 0170000;
constexpr uint32_t unix_link = 0120000;

struct EndRecord {
    std::size_t position = 0;
    bool spans_disks = false;
    uint64_t entry_count = 0;
    uint64_t directory_size = 0;
    uint64_t directory_offset = 0;
};

// The two end records have the same fields in different widths.
template <class Disk, class Count, class Size>
EndRecord read_end_fields(Reader& reader, std::size_t position) {
    EndRecord end{.position = position};
    const auto disk = reader.number<Disk>();
    end.spans_disks = reader.number<Disk>() != disk;
    const auto on_this_disk = reader.number<Count>();
    end.entry_count = reader.number<Count>();
    end.spans_disks = end.spans_disks || on_this_disk != end.entry_count;
    end.directory_size = reader.number<Size>();
    end.directory_offset = reader.number<Size>();
    return end;
}

Result<EndRecord> find_end64(ByteView before_locator) {
    const std::size_t position = before_locator.text().rfind(end64_signature);
    if (position == std::string_view::npos) return fail("the ZIP64 end record is missing");
    Reader reader(before_locator.subspan(position));
    reader.bytes(16);  // signature, size, two versions
    const EndRecord end = read_end_fields<uint32_t, uint64_t, uint64_t>(reader, position);
    if (!reader.ok()) return fail("the ZIP64 end record is cut off");
    return end;
}

Result<EndRecord> find_end(ByteView archive) {
    const std::string_view text = archive.text();
    const std::size_t position =
        text.size() < end_size ? std::string_view::npos : text.rfind(end_signature, text.size() - end_size);
    if (position == std::string_view::npos) return fail("the end of the central directory is missing");
    if (position >= locator_size && text.substr(position - locator_size).starts_with(locator_signature)) {
        return find_end64(archive.first(position - locator_size));
    }
    Reader reader(archive.subspan(position + end_signature.size()));
    return read_end_fields<uint16_t, uint16_t, uint32_t>(reader, position);
}

void read_extra_fields(ByteView extra, bool size_is_zip64, ZipEntry& entry) {
    Reader fields(extra);
    bool met_unicode_path = false;
    for (;;) {
        const auto id = fields.number<uint16_t>();
        Reader field(fields.counted<uint16_t>());
        if (!fields.ok()) return;
        if (id == zip64_field) {
            if (size_is_zip64) field.number<uint64_t>();
            if (entry.compressed_size == see_zip64) entry.compressed_size = field.number<uint64_t>();
            if (entry.header_offset == see_zip64) entry.header_offset = field.number<uint64_t>();
        } else if (id == unicode_path_field && !std::exchange(met_unicode_path, true)) {
            field.bytes(5);  // version, CRC
            if (field.ok()) entry.unicode_name = field.rest().text();
        }
    }
}

Result<ByteView> find_data(ByteView archive, const ZipEntry& entry) {
    Reader reader(archive);
    reader.bytes(entry.header_offset);
    if (reader.bytes(local_signature.size()).text() != local_signature) return fail("its header is damaged");
    reader.bytes(22);  // what the central directory says too
    const std::size_t name_size = reader.number<uint16_t>();
    const std::size_t extra_size = reader.number<uint16_t>();
    reader.bytes(name_size + extra_size);
    const ByteView data = reader.bytes(entry.compressed_size);
    if (!reader.ok()) return fail("it is cut off");
    return data;
}

// Stops after `max_bytes`.
Result<std::string> inflate_up_to(ByteView data, std::size_t max_bytes) {
    // No packer doubles a size. Without this bound, megabytes of empty blocks would cost seconds for each
    // entry that points at them.
    const std::size_t max_input = 2 * max_bytes + 1024;
    z_stream stream{.next_in = data.data(), .avail_in = static_cast<uInt>(std::min(data.size(), max_input))};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return fail("out of memory");
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> end_stream(&stream, &inflateEnd);

    std::string content;
    std::array<std::uint8_t, 32 * 1024> buffer;
    for (int status = Z_OK; status != Z_STREAM_END && content.size() < max_bytes;) {
        const std::size_t wanted = std::min(buffer.size(), max_bytes - content.size());
        stream.next_out = buffer.data();
        stream.avail_out = static_cast<uInt>(wanted);
        status = inflate(&stream, Z_NO_FLUSH);
        if (status != Z_OK && status != Z_STREAM_END) return fail("its compressed data is damaged");
        content += ByteView(buffer.data(), wanted - stream.avail_out).text();
    }
    return content;
}

}  // namespace

Result<ZipDirectory> find_zip_directory(ByteView archive) {
    QV_TRY(const EndRecord end, find_end(archive));
    if (end.spans_disks) return fail("the archive spans several disks");
    if (end.directory_size > end.position || end.directory_offset > end.position - end.directory_size) {
        return fail("the central directory is damaged");
    }
    const std::size_t start = end.position - end.directory_size;
    return ZipDirectory{end.entry_count, start - end.directory_offset, archive.subspan(start)};
}

Result<std::optional<ZipEntry>> take_zip_entry(ByteView& records) {
    if (records.size() < record_size || !records.text().starts_with(record_signature)) return std::nullopt;
    Reader reader(records);
    ZipEntry entry;
    reader.bytes(8);  // signature, two versions
    entry.is_encrypted = (reader.number<uint16_t>() & 1) != 0;
    entry.method = reader.number<uint16_t>();
    reader.bytes(4);  // time, date
    entry.crc = reader.number<uint32_t>();
    entry.compressed_size = reader.number<uint32_t>();
    const bool size_is_zip64 = reader.number<uint32_t>() == see_zip64;
    const auto name_size = reader.number<uint16_t>();
    const auto extra_size = reader.number<uint16_t>();
    const auto comment_size = reader.number<uint16_t>();
    reader.bytes(4);  // disk, internal attributes
    entry.is_link = (reader.number<uint32_t>() >> 16 & unix_type_mask) == unix_link;
    entry.header_offset = reader.number<uint32_t>();
    entry.name = reader.bytes(name_size).text();
    read_extra_fields(reader.bytes(extra_size), size_is_zip64, entry);
    reader.bytes(comment_size);
    if (!reader.ok()) return fail("a record is cut off", ErrorKind::unexpected_end);
    records = reader.rest();
    return entry;
}

Result<std::string> read_zip_entry(ByteView archive, const ZipEntry& entry, std::size_t max_bytes) {
    if (entry.is_encrypted) return fail("it is encrypted");
    if (entry.method != stored && entry.method != deflated) {
        return fail(fmt::format("compression method {} is not supported", entry.method));
    }
    QV_TRY(const ByteView data, find_data(archive, entry));
    std::string content;
    if (entry.method == deflated) {
        QV_TRY(content, inflate_up_to(data, max_bytes + 1));
    } else {
        content = data.text().substr(0, max_bytes + 1);
    }
    if (content.size() > max_bytes) return fail("it is too large", ErrorKind::too_large);
    if (crc32_z(0, ByteView(content).data(), content.size()) != entry.crc)
        return fail("its checksum is wrong");
    return content;
}

}  // namespace qv::plugins
