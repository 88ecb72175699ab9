// However the cues of a file overlap, those that are written follow each other.
#include "fuzz/fuzz_target.h"
#include "src/cast/convert/plain_subtitles.h"
#include "src/media/credits/subtitle_cues.h"

void qv::fuzz::run(std::string_view input) {
    const auto plain = cast::plain_subrip(input);
    if (!plain) return;
    double end = 0;
    for (const auto& cue : media::parse_subtitle_cues(*plain).value()) {
        QV_ASSERT(cue.start >= end && cue.end > cue.start);
        end = cue.end;
    }
}
