// Whichever cache file the bytes are, it is written as it was read.
#include <algorithm>

#include "base/digest.h"
#include "fuzz/fuzz_target.h"
#include "src/media/cache/little_endian.h"
#include "src/media/intro/fingerprint_file.h"
#include "src/media/intro/segment_matcher.h"
#include "src/media/posters/poster_file.h"
#include "src/media/thumbs/thumb_file.h"

void qv::fuzz::run(std::string_view input) {
    using namespace media;
    if (const auto board = parse_thumb_file(input)) {
        const Bytes written = build_thumb_file(*board);  // sorted, and without repeated cells
        QV_ASSERT(build_thumb_file(parse_thumb_file(written).value()) == written);
    }
    if (const auto poster = parse_poster_file(input))
        QV_ASSERT(ByteView(build_poster_file(*poster)).text() == input);

    // No fuzzer would guess the checksum.
    LittleEndianWriter checked;
    checked.bytes(input).number(fnv1a_32(input));
    if (const auto file = parse_fingerprint_file(checked.written())) {
        QV_ASSERT(
            std::ranges::equal(build_fingerprint_file(file->key, file->fingerprint), checked.written()));
        const std::span items(file->fingerprint.items);
        for (const MatchedSegment& segment : match_fingerprints(items, items.subspan(items.size() / 3))) {
            QV_ASSERT(segment.length > 0 && segment.offset + segment.length <= items.size());
        }
    }
}
