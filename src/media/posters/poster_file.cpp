#include "src/media/posters/poster_file.h"

#include <limits>
#include <utility>

#include "base/text.h"
#include "base/text_parsing.h"
#include "src/media/cache/link_marks.h"
#include "src/media/cache/little_endian.h"

namespace qv::media {
namespace {

constexpr std::string_view picture_magic = "QVP3";
constexpr std::string_view marker_magic = "QVX1";

}  // namespace

PosterFileKey::PosterFileKey(std::string path, const platform::FileInfo& info)
    : source(std::move(path)), size(info.size), modified_ns(modified_nanoseconds(info)) {}

Bytes build_poster_file(const PosterFile& file) {
    LittleEndianWriter writer;
    writer.bytes(file.kind == PosterFileKind::picture ? picture_magic : marker_magic);
    writer.counted<std::uint16_t>(first_bytes(file.source, std::numeric_limits<std::uint16_t>::max()));
    writer.bytes(file.payload);
    return std::move(writer).finish();
}

Bytes build_marker_file(const PosterFileKey& key) {
    constexpr std::uint8_t has_time = 1;
    const std::int64_t sign_extension = key.modified_ns < 0 ? -1 : 0;
    LittleEndianWriter payload;
    payload.number(key.size).number(has_time).number(key.modified_ns).number(sign_extension);
    return build_poster_file({PosterFileKind::marker, key.source, payload.written()});
}

std::optional<PosterFile> parse_poster_file(ByteView bytes) {
    LittleEndianReader reader(bytes);
    const std::string_view magic = reader.bytes(picture_magic.size()).text();
    const std::string_view source = reader.counted<std::uint16_t>().text();
    if (!reader.ok() || !is_one_of(magic, picture_magic, marker_magic) || !is_valid_utf8(source))
        return std::nullopt;
    return PosterFile{magic == picture_magic ? PosterFileKind::picture : PosterFileKind::marker, source,
                      reader.rest()};
}

bool is_network_source(std::string_view source) {
    take_prefix(source, link_record);
    const std::size_t colon = source.find(':');
    if (colon == std::string_view::npos) return false;
    return source.starts_with("plugin://") ||
           is_one_of(ascii_lower(source.substr(0, colon)), "http", "https", "rtmp", "rtmps", "rtsp", "mms",
                     "mmsh", "udp", "srt", "magnet");
}

}  // namespace qv::media
