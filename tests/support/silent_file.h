// A file on a disk that has gone silent: whoever opens it waits for ever.
//
//     run_in_fresh_process([] {
//         make_file_silent("/films/a.mkv");
//         …
//     });
//
// Concerns this thread and those that it starts from now on. Nothing undoes it before the process ends. What
// needs no opening, such as the file's size, is told at once. With SYS_readlink it is only resolving the path
// that gets no answer. The disk can also answer a few more times before it falls silent.
#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <future>
#include <iterator>
#include <string>
#include <system_error>
#include <thread>

namespace qv::test {

// The kernel asks this thread about every file that is opened. One who gets no answer waits.
inline void answer_all_but(const std::string& silent, int questions, int last_answers) {
    seccomp_notif question{};
    while (::ioctl(questions, SECCOMP_IOCTL_NOTIF_RECV, &question) == 0) {
        const std::size_t path = question.data.nr == SYS_openat ? 1 : 0;  // which argument it is
        if (reinterpret_cast<const char*>(question.data.args[path]) != silent || last_answers-- > 0) {
            seccomp_notif_resp go_on{.id = question.id, .flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE};
            ::ioctl(questions, SECCOMP_IOCTL_NOTIF_SEND, &go_on);
        }
        question = {};
    }
}

inline void make_file_silent(const std::string& path, unsigned call = SYS_openat, int last_answers = 0) {
    std::promise<int> questions;
    std::thread([path, last_answers, given = questions.get_future()]() mutable {
        answer_all_but(path, given.get(), last_answers);
    }).detach();

    sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{std::size(steps), steps};
    ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    const long listener =
        ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &filter);
    if (listener < 0) throw std::system_error(errno, std::generic_category(), "no file can be made silent");
    questions.set_value(static_cast<int>(listener));
}

}  // namespace qv::test
