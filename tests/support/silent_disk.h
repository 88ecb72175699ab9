// A folder whose disk can fall silent, as a network share does when its server has gone: whoever looks for a
// file there, or opens or closes one, waits until the disk answers again. Files that are open already can
// still be read and written.
//
//     RUN_IN_OWN_NETWORK();             // or run_in_fresh_process: nothing undoes it
//     SilentDisk share("/mnt/share");
//     …
//     share.fall_silent();
//     …
//     share.answer();
//
// Concerns this process, the programs that it starts from now on, and absolute paths.
#pragma once

#include <fcntl.h>
#include <fmt/core.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>
#include <system_error>
#include <thread>
#include <vector>

namespace qv::test {

class SilentDisk {
public:
    // `link` leads to that disk: who goes by it waits as well, but not who asks where it leads.
    explicit SilentDisk(std::filesystem::path folder, std::filesystem::path link = {})
        : state_(std::make_shared<State>(std::move(folder), std::move(link))) {
        // It must be there before the first question.
        std::thread([state = state_] {
            state->questions.wait(-1);
            listen(*state);
        }).detach();
        state_->questions = install_filter();
        state_->questions.notify_one();
    }
    ~SilentDisk() { answer(); }
    SilentDisk(const SilentDisk&) = delete;
    SilentDisk& operator=(const SilentDisk&) = delete;

    void fall_silent() {
        const std::scoped_lock lock(state_->mutex);
        state_->silent = true;
    }
    // Returns when somebody is about to rename a file there and waits.
    void fall_silent_at_rename() {
        state_->waits_for_rename = true;
        state_->waits_for_rename.wait(true);
    }
    void answer() {
        const std::scoped_lock lock(state_->mutex);
        state_->silent = false;
        for (const auto id : state_->waiting) go_on(*state_, id);
        state_->waiting.clear();
    }

private:
    struct State {
        State(std::filesystem::path path, std::filesystem::path leading_there)
            : folder(std::move(path)), link(std::move(leading_there)) {
            waiting.reserve(1024);
        }

        const std::filesystem::path folder;
        const std::filesystem::path link;
        std::atomic<int> questions = -1;
        std::atomic<bool> waits_for_rename = false;
        std::mutex mutex;
        bool silent = false;
        std::vector<unsigned long long> waiting;
    };
    struct Call {
        unsigned number;
        std::size_t file;  // which argument names it
    };
    static constexpr std::array<Call, 13> calls{{{SYS_close, 0},
                                                 {SYS_openat, 1},
                                                 {SYS_newfstatat, 1},
                                                 {SYS_statx, 1},
                                                 {SYS_stat, 0},
                                                 {SYS_lstat, 0},
                                                 {SYS_access, 0},
                                                 {SYS_readlink, 0},
                                                 {SYS_mkdir, 0},
                                                 {SYS_unlink, 0},
                                                 {SYS_rmdir, 0},
                                                 {SYS_rename, 0},
                                                 {SYS_renameat2, 1}}};

    // The check stops all threads of the process, also the one that answers, and closes files itself.
#ifdef __SANITIZE_ADDRESS__
    static constexpr bool leaks_are_checked = true;
#else
    static constexpr bool leaks_are_checked = false;
#endif

    static int install_filter() {
        std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
        for (const Call& call : calls) {
            if (call.number == SYS_close && leaks_are_checked) continue;
            steps.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call.number, 0, 1));
            steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF));
        }
        steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
        const sock_fprog filter{static_cast<unsigned short>(steps.size()), steps.data()};
        ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        constexpr unsigned all_threads = SECCOMP_FILTER_FLAG_TSYNC | SECCOMP_FILTER_FLAG_TSYNC_ESRCH;
        const long listener = ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER,
                                        SECCOMP_FILTER_FLAG_NEW_LISTENER | all_threads, &filter);
        if (listener < 0) throw std::system_error(errno, std::generic_category(), "no disk can fall silent");
        return static_cast<int>(listener);
    }

    // The kernel asks this thread about each of the calls. One who gets no answer waits. Nobody would answer
    // this thread itself, so it opens no file and allocates nothing: for a process's ninth heap malloc reads
    // the number of processors from a file.
    static void listen(State& state) {
        seccomp_notif question{};
        const auto receive = [&] { return ::ioctl(state.questions, SECCOMP_IOCTL_NOTIF_RECV, &question); };
        while (receive() == 0 || errno == ENOENT || errno == EINTR) {
            const std::scoped_lock lock(state.mutex);
            if (question.id == 0) continue;  // interrupted, or the asking thread has gone
            const bool renames = question.data.nr == SYS_rename || question.data.nr == SYS_renameat2;
            if (state.waits_for_rename && renames && place_in(state.folder, question) != Place::outside) {
                state.silent = true;
                state.waits_for_rename = false;
                state.waits_for_rename.notify_one();
            }
            if (state.silent &&
                (place_in(state.folder, question) != Place::outside || goes_by_link(state.link, question))) {
                state.waiting.push_back(question.id);
            } else {
                go_on(state, question.id);
            }
            question = {};
        }
    }

    // Who asks about the link itself does not wait.
    static bool goes_by_link(const std::filesystem::path& link, const seccomp_notif& question) {
        const Place place = link.empty() ? Place::outside : place_in(link, question);
        return place == Place::inside || (place == Place::itself && follows_links(question));
    }

    static bool follows_links(const seccomp_notif& question) {
        const auto& arguments = question.data.args;
        switch (question.data.nr) {
            case SYS_readlink:
            case SYS_lstat: return false;
            case SYS_newfstatat: return (arguments[3] & AT_SYMLINK_NOFOLLOW) == 0;
            case SYS_statx: return (arguments[2] & AT_SYMLINK_NOFOLLOW) == 0;
            default: return true;
        }
    }

    // Where what the question names lies.
    enum class Place { outside, itself, inside };
    static Place place_in(const std::filesystem::path& top, const seccomp_notif& question) {
        const std::string_view folder = top.native();
        const auto is_it = [&](const Call& call) {
            return question.data.nr == static_cast<int>(call.number);
        };
        const std::uint64_t file = question.data.args[std::ranges::find_if(calls, is_it)->file];
        const auto pid = static_cast<pid_t>(question.pid);
        std::array<char, PATH_MAX> buffer{};
        const std::span path = std::span(buffer).first(folder.size() + 1);
        const auto read =
            question.data.nr == SYS_close ? read_path_of(pid, file, path) : read_text(pid, file, path);
        if (read <= 0 || !std::string_view(buffer.data()).starts_with(folder)) return Place::outside;
        return path.back() == '/' ? Place::inside : path.back() == '\0' ? Place::itself : Place::outside;
    }

    static ssize_t read_path_of(pid_t pid, std::uint64_t descriptor, std::span<char> path) {
        std::array<char, 64> link{};
        fmt::format_to_n(link.data(), link.size() - 1, "/proc/{}/fd/{}", pid, descriptor);
        return ::readlinkat(AT_FDCWD, link.data(), path.data(), path.size());
    }

    static ssize_t read_text(pid_t pid, std::uint64_t address, std::span<char> text) {
        // It may end right before memory that cannot be read.
        constexpr std::size_t page = 4096;
        const std::size_t here = std::min(text.size(), page - address % page);
        const iovec local{text.data(), text.size()};
        const std::array<iovec, 2> remote{{{std::bit_cast<void*>(address), here},
                                           {std::bit_cast<void*>(address + here), text.size() - here}}};
        return ::process_vm_readv(pid, &local, 1, remote.data(), remote.size(), 0);
    }

    static void go_on(const State& state, unsigned long long id) {
        seccomp_notif_resp answer{.id = id, .flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE};
        ::ioctl(state.questions, SECCOMP_IOCTL_NOTIF_SEND, &answer);
    }

    const std::shared_ptr<State> state_;
};

}  // namespace qv::test
