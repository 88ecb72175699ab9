// Another user of this machine.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

namespace qv::test {

// Runs the function on a thread that is another user. Unless this one is the administrator, it stays the same
// user; a test that needs two begins with
//     if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
template <class Work>
void as_another_user(Work work) {
    std::thread([&] {
        ::syscall(SYS_setresuid, -1, 65534, -1);  // this thread alone
        work();
    }).join();
}

}  // namespace qv::test
