#include "src/media/probes/keyframe_groups.h"

#include <algorithm>
#include <cmath>

#include "src/media/decode/media_input.h"

namespace qv::media {
namespace {

constexpr double tolerance = 0.0005;
constexpr int max_packets = 50'000;
constexpr double max_group_seconds = 120;
constexpr double first_group_before = 0.01;
constexpr const char* landed_late = "seek landed after the position";

struct KeyframeGroup {
    double start;
    std::optional<double> next;
};

// Reads on from where the input stands. Nothing when that is past the group's keyframe already.
Result<std::optional<KeyframeGroup>> scan_group(MediaInput& input, const AVStream& video, double position) {
    std::optional<KeyframeGroup> group;
    for (int count = 1;; ++count) {
        QV_TRY(const AVPacket* packet, with_context(input.read_packet(), "read"));
        if (!packet && !group) return fail("no keyframe found");
        if (!packet) return group;
        if (count > max_packets) break;
        const auto timestamp =
            packet->stream_index == video.index ? packet_time(video, *packet) : std::nullopt;
        if (!timestamp) continue;
        const double time = *timestamp - stream_start_time(video);
        if ((packet->flags & AV_PKT_FLAG_KEY) == 0) {
            if (time > position + max_group_seconds) break;
        } else if (time <= position + tolerance) {
            group = KeyframeGroup{time};
        } else {
            if (group) group->next = time;
            return group;
        }
    }
    return fail("the group runs past the scan's limit");
}

// Some containers seek to the keyframe after the target, so this backs off further and further.
Result<KeyframeGroup> probe_keyframe_group(MediaInput& input, const AVStream& video, double position) {
    for (const double back_off : {0, 1, 5, 30}) {
        QV_TRY(input.seek(position - back_off + stream_start_time(video)));
        QV_TRY(const auto group, scan_group(input, video, position));
        if (group) return *group;
        if (position - back_off <= 0) break;
    }
    return fail(landed_late);
}

Result<double> previous_group_start(MediaInput& input, const AVStream& video, double start) {
    QV_TRY(const auto group, probe_keyframe_group(input, video, start - 2 * tolerance));
    if (group.start >= start - tolerance) return fail(landed_late);
    return group.start;
}

Result<KeyframeSpacing> measure_spacing(MediaInput& input, double position) {
    const AVStream* video = input.best_stream(AVMEDIA_TYPE_VIDEO);
    if (!video) return fail("no video stream");
    QV_TRY(const auto group, probe_keyframe_group(input, *video, position));

    KeyframeSpacing spacing{.start = group.start, .next = group.next};
    if (group.start > first_group_before) {
        QV_TRY(spacing.previous,
               with_context(previous_group_start(input, *video, group.start), "previous group"));
    }
    const double longest = std::max(group.next.value_or(group.start) - group.start,
                                    group.start - spacing.previous.value_or(group.start));
    spacing.longest = longest > 0 ? longest : std::fmax(position - group.start, 0);
    return spacing;
}

}  // namespace

Result<KeyframeSpacing> probe_frame_step(const std::string& source, double position,
                                         std::chrono::milliseconds idle_timeout) {
    return with_probe_limits(source, idle_timeout, [&](const auto& guard) -> Result<KeyframeSpacing> {
        QV_TRY(auto input, open_media_input(source, guard));
        return measure_spacing(input, position);
    });
}

}  // namespace qv::media
