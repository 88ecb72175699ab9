// Whatever times the cues have, they move the start of the credits only forwards and only within them.
#include "fuzz/fuzz_target.h"
#include "src/media/credits/dark_run.h"

void qv::fuzz::run(std::string_view input) {
    const auto cues = media::parse_subtitle_cues(input);
    if (!cues) return;
    const std::vector<media::DarkSample> samples{{100, true}, {70, true}, {40, true}, {10, true}};
    const auto start = media::start_after_speech({10, 100}, samples, *cues);
    QV_ASSERT(!start || (*start >= 10 && *start <= 85));
}
