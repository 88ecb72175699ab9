// `quorvane2 --thumb-selftest OUT_DIR FILE…`: makes each film's storyboard afresh, times every kind of
// request, and leaves sample pictures in OUT_DIR for a person to look at. The report goes to standard output.
#pragma once

#include <span>
#include <string>

#include "src/media/services/media_services.h"

namespace qv::media {

// Takes the arguments after the option. Returns the exit code: 0 when all is well, 1 when a film failed, 2
// without arguments.
int run_thumb_selftest(MediaServices& media, std::span<const std::string> arguments);

}  // namespace qv::media
