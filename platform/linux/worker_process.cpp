#include "platform/worker_process.h"

#include <fcntl.h>

#include "platform/threads.h"

namespace qv::platform {

void make_process_expendable() {
    lower_thread_priority();
    PipeWriter score(Descriptor(::open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC)));
    static_cast<void>(score.write("1000"));  // where that is not allowed, its size alone decides
}

PipeReader take_standard_input() { return PipeReader(Descriptor(STDIN_FILENO)); }
PipeWriter take_standard_output() { return PipeWriter(Descriptor(STDOUT_FILENO)); }

}  // namespace qv::platform
