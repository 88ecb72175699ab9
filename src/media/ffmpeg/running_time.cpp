#include "src/media/ffmpeg/running_time.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace qv::media {

namespace {

constexpr std::int64_t steps = 50;
constexpr int max_further_looks = 300;  // in a film whose clock jumps all the time

struct Place {
    std::int64_t byte = 0;
    double time = 0;
};

class Measurement {
public:
    Measurement(MediaInput& input, const AVStream& video) : input_(input), video_(video) {}

    double run(std::int64_t size) {
        std::vector<Place> places;
        std::vector<double> paces;
        const std::int64_t last = size - size / 200;  // a film may end with minutes of black in few bytes
        std::int64_t byte = 0;
        while (const auto place = look_at(byte)) {
            if (!places.empty()) paces.push_back(pace_between(places.back(), *place));
            places.push_back(*place);
            if (place->byte >= last) break;
            // Places lie closer at the start, where a short part may take few bytes.
            const std::int64_t step = std::clamp(place->byte, size / steps / 8, size / steps);
            byte = std::min(place->byte + step + 1, last);
        }
        if (paces.empty()) return 0;
        std::ranges::nth_element(paces, paces.begin() + paces.size() / 2);
        usual_pace_ = paces[paces.size() / 2];
        double sum = 0;
        for (std::size_t i = 1; i < places.size(); ++i) sum += time_between(places[i - 1], places[i], 0);
        return sum;
    }

private:
    // The first picture from a place on that says when it is decoded. Pictures are not stored in the order in
    // which they are shown.
    std::optional<Place> look_at(std::int64_t byte) {
        if (libav().avformat_seek_file(&input_.context(), -1, 0, byte, byte, AVSEEK_FLAG_BYTE) < 0) return {};
        while (const AVPacket* packet = input_.read_packet().value_or(nullptr)) {
            if (packet->stream_index != video_.index || packet->dts == AV_NOPTS_VALUE) continue;
            return Place{std::max(byte, packet->pos), *stream_time(video_, packet->dts)};
        }
        return {};
    }

    static double pace_between(const Place& from, const Place& to) {
        return (to.time - from.time) / static_cast<double>(to.byte - from.byte);
    }

    // The clock did not jump where it took the usual time, or where it went on evenly twice in a row when the
    // bytes were halved. Else each half is looked at by itself, until the jump stands alone.
    double time_between(const Place& from, const Place& to, int even_halvings) {
        const double passed = to.time - from.time;
        if (passed >= 0 && pace_between(from, to) <= 2 * usual_pace_) return passed;
        if (further_looks_++ >= max_further_looks) return 0;
        const auto middle = look_at((from.byte + to.byte) / 2);
        if (!middle || middle->byte <= from.byte || middle->byte >= to.byte) return 0;
        const auto [less, more] = std::minmax({middle->time - from.time, to.time - middle->time});
        even_halvings = less > 0 && more <= 2 * less ? even_halvings + 1 : 0;
        if (even_halvings == 2) return passed;
        return time_between(from, *middle, even_halvings) + time_between(*middle, to, even_halvings);
    }

    MediaInput& input_;
    const AVStream& video_;
    double usual_pace_ = 0;  // seconds for each byte
    int further_looks_ = 0;
};

}  // namespace

double measure_running_time(MediaInput& input, const AVStream& video, std::int64_t size) {
    return Measurement(input, video).run(size);
}

}  // namespace qv::media
