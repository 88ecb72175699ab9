// Work on long tables, spread over the processors.
#pragma once

#include <cstdint>
#include <functional>

namespace qv::platform {

// Calls work(0) to work(count - 1), each once, on up to 16 threads, and returns when all are done. The
// calling thread takes part, so that nothing is left out when the system cannot start another one. `work`
// must not throw.
void in_parallel(std::uint32_t count, const std::function<void(std::uint32_t)>& work);

}  // namespace qv::platform
