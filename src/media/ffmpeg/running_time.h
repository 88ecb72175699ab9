// How long an MPEG film runs when its clock does not tell.
//
// FFmpeg takes a film's length from its first and last times. That is too short for one that was joined from
// parts whose clock starts anew with each; nor does a time lead to one place there. So this looks at places
// all over the file and adds up what passes from one to the next:
//
//     bytes    |------part 1------||----------part 2----------|
//     times    0    10    20    30  0    10    20    30    40
//
// Here 30 + 40 seconds pass, though the last time is 40.
//
// A jump of the clock counts for nothing, wherever it leads: adverts may have a clock of their own, after
// which the film's goes on. A part that is shorter than the space between two places can be overlooked.
#pragma once

#include <cstdint>

#include "src/media/decode/media_input.h"

namespace qv::media {

// In seconds, for a film of `size` bytes. Reads about 50 to 350 pictures, and leaves the input anywhere.
double measure_running_time(MediaInput& input, const AVStream& video, std::int64_t size);

}  // namespace qv::media
