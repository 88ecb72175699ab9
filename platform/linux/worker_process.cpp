#include "platform/worker_process.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/resource.h>

#include <cstdlib>
#include <ctime>

#include "platform/machine.h"
#include "platform/threads.h"

namespace qv::platform {

void make_process_expendable() {
    lower_thread_priority();
    PipeWriter score(Descriptor(::open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC)));
    static_cast<void>(score.write("1000"));  // where that is not allowed, its size alone decides
}

Result<> limit_memory(std::uint64_t bytes, int exit_code) {
    return start_detached_thread("qv-memory", [=] {
        constexpr timespec pause{.tv_sec = 0, .tv_nsec = 50'000'000};  // of processor time
        while (private_memory().value_or(0) <= bytes) {
            ::clock_nanosleep(CLOCK_PROCESS_CPUTIME_ID, 0, &pause, nullptr);
        }
        std::_Exit(exit_code);
    });
}

void expect_crash(std::chrono::seconds longest_work) {
    ::prctl(PR_SET_DUMPABLE, 0);
    const auto seconds = static_cast<rlim_t>(longest_work.count());
    const rlimit limit{.rlim_cur = seconds, .rlim_max = seconds};
    ::setrlimit(RLIMIT_CPU, &limit);
}

EnvironmentChange spoil_memory() {
    return {"GLIBC_TUNABLES", "glibc.malloc.perturb=85:glibc.malloc.tcache_count=0"};
}

PipeReader take_standard_input() { return PipeReader(Descriptor(STDIN_FILENO)); }
PipeWriter take_standard_output() { return PipeWriter(Descriptor(STDOUT_FILENO)); }

}  // namespace qv::platform
