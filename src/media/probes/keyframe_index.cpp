#include "src/media/probes/keyframe_index.h"

#include <utility>

#include "src/media/decode/media_input.h"

namespace qv::media {

Result<KeyframeIndex> read_keyframe_index(const std::string& source, std::shared_ptr<ReadGuard> guard) {
    QV_TRY(auto input, open_media_header(source, std::move(guard)));
    AVStream* const video = input.best_stream(AVMEDIA_TYPE_VIDEO);
    if (!video) return fail("no video stream");
    // Matroska loads its index at the first seek. After a failed one, what there is of it counts.
    static_cast<void>(input.seek(input.duration() / 2));
    KeyframeIndex index{.stream = video->index};
    for (int i = 0, count = libav().avformat_index_get_entries_count(video); i < count; ++i) {
        const AVIndexEntry* entry = libav().avformat_index_get_entry(video, i);
        if (!entry || (entry->flags & AVINDEX_KEYFRAME) == 0) continue;
        if (const auto time = stream_time(*video, entry->timestamp)) index.times.push_back(*time);
    }
    return index;
}

}  // namespace qv::media
