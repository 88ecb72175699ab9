// How many files a process may have open. Ours needs thousands; programs that it starts get the limit that
// it was given itself, because old ones misbehave with more.
#pragma once

#include <sys/resource.h>

namespace qv::platform {

void raise_open_files_limit();

// The limits as they were before they were raised.
const rlimit& original_open_files_limit();

}  // namespace qv::platform
