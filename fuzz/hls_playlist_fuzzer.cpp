// An HLS playlist that was written to begin elsewhere is complete: read from its start, it stays as it is.
#include <limits>

#include "fuzz/fuzz_target.h"
#include "src/media/decode/hls_seeking.h"

void qv::fuzz::run(std::string_view input) {
    if (input.size() < 2 || input.contains('\r')) return;
    const double time = static_cast<unsigned char>(input[0]);
    const int further = static_cast<unsigned char>(input[1]) % 3 - 1;
    const std::string begun = media::begin_playlist_at(input.substr(2), time, further);
    constexpr double before_all = std::numeric_limits<double>::quiet_NaN();
    QV_ASSERT(media::begin_playlist_at(begun, before_all) == begun);
}
