#include "src/media/decode/picture.h"

#include "src/media/cache/little_endian.h"

namespace qv::media {

Bytes picture_answer(const Picture& picture) {
    LittleEndianWriter answer;
    answer.number(picture.time).bytes(picture.jpeg);
    return std::move(answer).finish();
}

}  // namespace qv::media
