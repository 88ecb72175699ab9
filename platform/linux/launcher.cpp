#include "platform/linux/launcher.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <semaphore>
#include <vector>

#include "platform/linux/open_files_limit.h"
#include "platform/processes.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

#ifdef __SANITIZE_THREAD__
// ThreadSanitizer takes every clone() for a fork, and in shared memory that ruins the parent's state. So in
// its builds a program that cannot be started shows only as exit code 127. And it takes equal numbers in two
// tables of descriptors for the same file.
constexpr int share_memory = 0;
constexpr bool may_have_own_table = false;
#else
constexpr int share_memory = CLONE_VM;
constexpr bool may_have_own_table = true;
#endif

// A descriptor that is readable once the process has ended.
Descriptor open_process(pid_t id) { return Descriptor(static_cast<int>(::syscall(SYS_pidfd_open, id, 0))); }

struct Request {
    explicit Request(const Launch& launch) : what(launch), streams(launch.streams) {}

    const Launch& what;
    std::array<int, 3> streams;  // as the launcher's thread knows them
    const pid_t parent = ::getpid();
    const rlimit open_files = original_open_files_limit();
    std::atomic<int> error = 0;  // errno of the step that failed in the child
    pid_t child = 0;
    std::binary_semaphore done{0};
};

// Runs in the new process until it becomes the other program. It still shares this process's memory, like
// after vfork(): plain system calls only, nothing that allocates or locks.
__attribute__((no_sanitize("address", "undefined"))) int become(void* argument) {
    auto& request = *static_cast<Request*>(argument);
    const Launch& what = request.what;
    const auto give_up = [&] {
        request.error = errno;
        ::_exit(127);
    };

    // Our handlers must not run here, and what we ignore is no business of the other program.
    struct sigaction fallback {};
    fallback.sa_handler = SIG_DFL;
    for (int signal = 1; signal < NSIG; ++signal) ::sigaction(signal, &fallback, nullptr);
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);

    if (what.dies_with_us) {
        ::setpgid(0, 0);
        if (::prctl(PR_SET_PDEATHSIG, SIGKILL) != 0) give_up();
        if (::getppid() != request.parent) ::_exit(127);  // it ended before the line above
    } else {
        ::setsid();
    }
    if (what.folder && ::chdir(what.folder) != 0) give_up();
    for (int stream = 0; stream < 3; ++stream) {
        const int source = request.streams[static_cast<std::size_t>(stream)];
        if (source >= 0 && ::dup2(source, stream) < 0) give_up();
    }
    ::close_range(3, ~0U, 0);
    ::setrlimit(RLIMIT_NOFILE, &request.open_files);
    ::execve(what.program, what.arguments, what.environment);
    give_up();
    return 127;
}

class Launcher {
public:
    // Made with the first program that starts, and never destroyed.
    static Result<Launcher*> get() {
        static std::mutex mutex;
        static Launcher* made = nullptr;  // guarded by mutex
        std::lock_guard lock(mutex);
        if (!made) {
            QV_TRY(made, make());
        }
        return made;
    }

    void launch(Request& request) {
        {
            std::lock_guard lock(mutex_);
            requests_.push_back(&request);
        }
        wake();
        request.done.acquire();
    }

    void abandon(pid_t child) {
        {
            std::lock_guard lock(mutex_);
            abandoned_.push_back(child);
        }
        wake();
    }

private:
    static Result<Launcher*> make() {
        // Zeros for the whole stack would cost each start of the player up to two milliseconds.
        auto launcher = std::make_unique_for_overwrite<Launcher>();
        if (!launcher->woken_ || !launcher->player_) return fail_system(errno);
        // Whoever started us may have told the system to forget children at once, exit codes and all.
        std::signal(SIGCHLD, SIG_DFL);
        QV_TRY(start_detached_thread("qv-launcher", [launcher = launcher.get()] { launcher->run(); }));
        return launcher.release();
    }

    void wake() const { ::eventfd_write(woken_.get(), 1); }

    // A copy of a descriptor that the other threads have open.
    Descriptor copy_from_player(int descriptor) const {
        return Descriptor(static_cast<int>(::syscall(SYS_pidfd_getfd, player_.get(), descriptor, 0)));
    }

    // Keeps the launcher's own descriptors, with the null device for the standard streams. False where the
    // system forbids it, as some containers do, and where the launcher's own ones have taken the place of a
    // closed standard stream: then the thread goes on with the table of all others.
    bool take_own_table() const {
        if (!copy_from_player(woken_.get())) return false;
        const auto [first, last] =
            std::minmax({static_cast<unsigned>(woken_.get()), static_cast<unsigned>(player_.get())});
        if (first <= STDERR_FILENO) return false;
        if (::close_range(last + 1, ~0U, CLOSE_RANGE_UNSHARE) != 0) return false;
        ::close_range(first + 1, last - 1, 0);
        ::close_range(STDERR_FILENO + 1, first - 1, 0);
        const Descriptor null(::open("/dev/null", O_RDWR | O_CLOEXEC));
        for (int stream = 0; stream <= STDERR_FILENO; ++stream) ::dup2(null.get(), stream);
        return true;
    }

    void run() {
        sigset_t all;
        ::sigfillset(&all);
        ::pthread_sigmask(SIG_SETMASK, &all, nullptr);
        has_own_table_ = may_have_own_table && take_own_table();
        std::vector<Descriptor> left;  // children that nobody waits for
        for (;;) {
            std::vector<pollfd> watched{{.fd = woken_.get(), .events = POLLIN, .revents = 0}};
            for (const auto& process : left)
                watched.push_back({.fd = process.get(), .events = POLLIN, .revents = 0});
            ::poll(watched.data(), watched.size(), -1);

            std::erase_if(left, [](const Descriptor& process) {
                siginfo_t info{};
                const int failed =
                    ::waitid(P_PIDFD, static_cast<id_t>(process.get()), &info, WEXITED | WNOHANG);
                return failed != 0 || info.si_pid != 0;
            });

            eventfd_t ignored = 0;
            ::eventfd_read(woken_.get(), &ignored);
            std::vector<Request*> requests;
            {
                std::lock_guard lock(mutex_);
                requests.swap(requests_);
                std::ranges::transform(abandoned_, std::back_inserter(left), open_process);
                abandoned_.clear();
            }
            for (Request* request : requests) start(*request);
        }
    }

    void start(Request& request) {
        std::array<Descriptor, 3> copies;
        for (std::size_t stream = 0; has_own_table_ && stream < copies.size(); ++stream) {
            int& source = request.streams[stream];
            copies[stream] = copy_from_player(source < 0 ? static_cast<int>(stream) : source);
            if (source >= 0 && !copies[stream]) request.error = errno;
            source = copies[stream].get();
        }
        if (request.error == 0) make_child(request);
        request.done.release();
    }

    void make_child(Request& request) {
        const int flags = share_memory | CLONE_VFORK | SIGCHLD;
        request.child = ::clone(become, stack_.data() + stack_.size(), flags, &request);
        if (request.child < 0) {
            request.error = errno;
        } else if (request.error != 0) {
            ::waitpid(request.child, nullptr, 0);  // it never became the program, and has ended already
        }
    }

    const Descriptor woken_{::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    const Descriptor player_ = open_process(::getpid());
    bool has_own_table_ = false;                           // for the launcher's thread alone, like the next
    alignas(64) std::array<std::byte, 256 * 1024> stack_;  // for the child, until it is another program
    std::mutex mutex_;
    // Guarded by mutex_.
    std::vector<Request*> requests_;
    std::vector<pid_t> abandoned_;
};

}  // namespace

Result<Launched> launch(const Launch& what) {
    QV_TRY(Launcher * launcher, Launcher::get());
    Request request(what);
    launcher->launch(request);
    if (request.error != 0) return fail_system(request.error);
    Launched launched{request.child, open_process(request.child)};
    if (launched.process) return launched;
    const int error = errno;
    ::kill(request.child, SIGKILL);
    abandon(request.child);
    return fail_system(error);
}

void abandon(pid_t child) {
    if (auto launcher = Launcher::get()) (*launcher)->abandon(child);
}

// Without a thread the first program that starts tries again.
void prepare_to_start_programs() { static_cast<void>(Launcher::get()); }

}  // namespace qv::platform
