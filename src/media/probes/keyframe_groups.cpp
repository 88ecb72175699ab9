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

struct Film {
    MediaInput& input;
    const AVStream& video;
    double clock_start;
    double first_time = std::fmax(stream_start_time(video) - clock_start, 0);
};

struct KeyframeGroup {
    double start;
    std::optional<double> next;
};

// Reads on from where the input stands. Nothing when that is past the group's keyframe already. At the film's
// start the first group is taken even if the position lies before it.
Result<std::optional<KeyframeGroup>> scan_group(const Film& film, double position, bool at_start) {
    std::optional<KeyframeGroup> group;
    for (int count = 1;; ++count) {
        QV_TRY(const AVPacket* packet, with_context(film.input.read_packet(), "read"));
        if (!packet && !group && at_start) return fail("no keyframe found");
        if (!packet) return group;  // MPG files seek between keyframes, also behind the last
        if (count > max_packets) break;
        const auto timestamp =
            packet->stream_index == film.video.index ? packet_time(film.video, *packet) : std::nullopt;
        if (!timestamp) continue;
        const double time = *timestamp - film.clock_start;
        if ((packet->flags & AV_PKT_FLAG_KEY) == 0) {
            if (time > position + max_group_seconds) break;
        } else if (time <= position + tolerance || (at_start && !group)) {
            group = KeyframeGroup{time};
        } else {
            if (group) group->next = time;
            return group;
        }
    }
    return fail("the group runs past the scan's limit");
}

// Some containers seek to the keyframe after the target, so this backs off further and further.
Result<KeyframeGroup> probe_keyframe_group(const Film& film, double position) {
    for (const double back_off : {0, 1, 5, 30}) {
        QV_TRY(film.input.seek(position - back_off + film.clock_start, SeekTo::keyframe));
        QV_TRY(const auto group, scan_group(film, position, position - back_off < film.first_time));
        if (group) return *group;
    }
    return fail("seek landed after the position");
}

Result<KeyframeSpacing> measure_spacing(MediaInput& input, double position) {
    const AVStream* video = input.best_stream(AVMEDIA_TYPE_VIDEO);
    if (!video) return fail("no video stream");
    const Film film{input, *video, input.read_clock_start()};
    position = std::fmax(position, film.first_time);
    QV_TRY(const auto group, probe_keyframe_group(film, position));

    KeyframeSpacing spacing{.start = group.start, .next = group.next};
    if (group.start > film.first_time + first_group_before) {
        QV_TRY(const auto earlier,
               with_context(probe_keyframe_group(film, group.start - 2 * tolerance), "previous group"));
        if (earlier.start < group.start - tolerance) spacing.previous = earlier.start;
    }
    const double longest = std::max(group.next.value_or(group.start) - group.start,
                                    group.start - spacing.previous.value_or(group.start));
    spacing.longest = longest > 0 ? longest : std::fmax(position - group.start, 0);
    return spacing;
}

}  // namespace

Result<KeyframeSpacing> probe_frame_step(const std::string& source, double position,
                                         const ProbeLimits& limits) {
    return with_probe_limits(source, limits, [&](const auto& guard) -> Result<KeyframeSpacing> {
        QV_TRY(auto input, open_media_input(source, guard));
        return measure_spacing(input, position);
    });
}

}  // namespace qv::media
