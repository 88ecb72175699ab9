#include "src/media/intro/fingerprint_file.h"

#include <cmath>

#include "base/digest.h"
#include "base/text.h"
#include "src/media/cache/little_endian.h"

namespace qv::media {
namespace {

constexpr std::string_view magic_and_version = "QVIF\x01";

}  // namespace

Bytes build_fingerprint_file(const FingerprintKey& key, const AudioFingerprint& fingerprint) {
    LittleEndianWriter writer;
    writer.bytes(magic_and_version).counted<std::uint32_t>(key.text).number(key.size).number(key.version);
    writer.number(fingerprint.start).number(static_cast<std::uint32_t>(fingerprint.items.size()));
    for (const std::uint32_t item : fingerprint.items) writer.number(item);
    writer.number(fnv1a_32(writer.written()));
    return std::move(writer).finish();
}

std::optional<FingerprintFile> parse_fingerprint_file(ByteView bytes) {
    constexpr std::size_t word = sizeof(std::uint32_t);
    LittleEndianReader reader(bytes);
    if (reader.bytes(magic_and_version.size()).text() != magic_and_version) return std::nullopt;
    FingerprintFile file;
    file.key.text = reader.counted<std::uint32_t>().text();
    file.key.size = reader.number<std::uint64_t>();
    file.key.version = reader.number<std::uint64_t>();
    file.fingerprint.start = reader.number<double>();
    const std::size_t count = reader.number<std::uint32_t>();
    if (!reader.ok() || reader.rest().size() != (count + 1) * word) return std::nullopt;
    file.fingerprint.items.resize(count);
    for (std::uint32_t& item : file.fingerprint.items) item = reader.number<std::uint32_t>();
    if (reader.number<std::uint32_t>() != fnv1a_32(bytes.first(bytes.size() - word))) return std::nullopt;
    if (!is_valid_utf8(file.key.text) || !std::isfinite(file.fingerprint.start)) return std::nullopt;
    return file;
}

}  // namespace qv::media
