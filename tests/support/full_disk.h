// While it lives, no file can grow beyond a few kilobytes, as on a disk that takes no more.
#pragma once

#include <sys/resource.h>

#include <csignal>

namespace qv::test {

class FullDisk {
public:
    FullDisk() : old_handler_(std::signal(SIGXFSZ, SIG_IGN)) {
        ::getrlimit(RLIMIT_FSIZE, &limit_);
        const rlimit small{4096, limit_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() {
        ::setrlimit(RLIMIT_FSIZE, &limit_);
        std::signal(SIGXFSZ, old_handler_);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    void (*old_handler_)(int);
    rlimit limit_{};
};

}  // namespace qv::test
