#include "platform/processes.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <mutex>

#include "platform/files.h"
#include "platform/linux/launcher.h"
#include "platform/linux/poll.h"
#include "platform/paths.h"
#include "platform/retry.h"

namespace qv::platform {

// --- One process ----------------------------------------------------------------------------------

struct Process::State {
    const pid_t id;
    const bool dies_with_us;
    Descriptor process;
    std::mutex mutex;
    std::optional<int> exit_code;  // guarded by mutex; set once the system has forgotten the process

    State(Launched child, Life life)
        : id(child.id), dies_with_us(life == Life::with_player), process(std::move(child.process)) {}

    ~State() {
        if (exit_code) return;
        if (dies_with_us) ::kill(-id, SIGKILL);
        abandon(id);
    }

    // Until the system has forgotten the process, its number cannot belong to another one: only then may the
    // whole group be ended by that number.
    void signal(int number) {
        std::lock_guard lock(mutex);
        if (!exit_code) ::kill(-id, number);
    }

    void wait_for_end() const {
        siginfo_t info{};
        uninterrupted(
            [&] { return ::waitid(P_PIDFD, static_cast<id_t>(process.get()), &info, WEXITED | WNOWAIT); });
    }

    int collect() {
        std::lock_guard lock(mutex);
        if (!exit_code) {
            if (dies_with_us) ::kill(-id, SIGKILL);
            siginfo_t info{};
            uninterrupted(
                [&] { return ::waitid(P_PIDFD, static_cast<id_t>(process.get()), &info, WEXITED); });
            exit_code = info.si_code == CLD_EXITED ? info.si_status : 128 + info.si_status;
        }
        return *exit_code;
    }
};

std::uint32_t Process::id() const { return static_cast<std::uint32_t>(state_->id); }

int Process::wait() const {
    state_->wait_for_end();
    return state_->collect();
}

std::optional<int> Process::wait_before(Deadline deadline) const {
    if (!wait_until_ready(state_->process.get(), POLLIN, deadline)) return std::nullopt;
    return state_->collect();
}

void Process::ask_to_end() const { state_->signal(SIGTERM); }

void Process::kill() const { state_->signal(SIGKILL); }

int Process::descriptor() const { return state_->process.get(); }

// --- Starting one ---------------------------------------------------------------------------------

namespace {

// The child's end of one standard stream, and ours when there is a pipe between them.
struct StreamEnds {
    Descriptor theirs;  // none: it keeps our own stream
    Descriptor ours;
};

// The child's end must lie above the three standard numbers, or putting one stream in its place could
// overwrite another.
Result<Descriptor> above_standard_streams(Descriptor descriptor) {
    if (descriptor.get() > STDERR_FILENO) return descriptor;
    Descriptor higher(::fcntl(descriptor.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!higher) return fail_system(errno);
    return higher;
}

Result<StreamEnds> prepare_stream(Stream stream, bool they_read) {
    StreamEnds ends;
    if (stream == Stream::same) return ends;
    if (stream == Stream::none) {
        ends.theirs = Descriptor(::open("/dev/null", O_RDWR | O_CLOEXEC));
        if (!ends.theirs) return fail_system(errno);
    } else {
        int pipe[2];
        if (::pipe2(pipe, O_CLOEXEC) != 0) return fail_system(errno);
        ends.theirs = Descriptor(pipe[they_read ? 0 : 1]);
        ends.ours = Descriptor(pipe[they_read ? 1 : 0]);
    }
    QV_TRY(ends.theirs, above_standard_streams(std::move(ends.theirs)));
    return ends;
}

// False when nothing more will come, or, on a pipe that does not wait, nothing is there now.
bool read_some(PipeReader& from, std::string& into) {
    std::array<std::uint8_t, 65536> buffer;
    const auto count = from.read(buffer);
    if (!count || *count == 0) return false;
    into.append(reinterpret_cast<const char*>(buffer.data()), *count);
    return true;
}

void read_what_is_there(PipeReader& from, std::string& into) {
    ::fcntl(from.descriptor().get(), F_SETFL, O_NONBLOCK);
    while (read_some(from, into)) continue;
}

std::vector<char*> pointers_to(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

}  // namespace

Result<Started> start_program(const Command& command) {
    QV_TRY(check_path(command.program));
    QV_TRY(check_path(command.folder));
    QV_TRY(auto input, prepare_stream(command.input, true));
    QV_TRY(auto output, prepare_stream(command.output, false));
    QV_TRY(auto errors, prepare_stream(command.errors, false));
    std::vector<std::string> arguments{command.program.native()};
    arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
    auto environment = child_environment(command.environment);
    const auto argument_pointers = pointers_to(arguments);
    const auto environment_pointers = pointers_to(environment);

    const Launch what{.program = command.program.c_str(),
                      .arguments = argument_pointers.data(),
                      .environment = environment_pointers.data(),
                      .folder = command.folder.empty() ? nullptr : command.folder.c_str(),
                      .streams = {input.theirs.get(), output.theirs.get(), errors.theirs.get()},
                      .dies_with_us = command.life == Life::with_player};
    // A program that was written a moment ago counts as busy while another child, just being made, still
    // holds the descriptor it was written through.
    auto launched = retry(
        {.max_attempts = 51, .pause = std::chrono::milliseconds(10)}, [&] { return launch(what); },
        [](const Error& error) { return error.system_code() == ETXTBSY; });
    if (!launched) return fail(launched.error());
    return Started{Process(std::make_shared<Process::State>(*std::move(launched), command.life)),
                   PipeWriter(std::move(input.ours)), PipeReader(std::move(output.ours)),
                   PipeReader(std::move(errors.ours))};
}

Result<Finished> run_program(Command command, Deadline deadline, std::stop_token stop) {
    command.output = command.errors = Stream::pipe;
    QV_TRY(auto started, start_program(command));
    return finish_program(std::move(started), deadline, std::move(stop));
}

Result<Finished> finish_program(Started started, Deadline deadline, std::stop_token stop) {
    const std::stop_callback stopping(std::move(stop), [&] { started.process.kill(); });
    Finished finished;
    std::array<pollfd, 3> watched{{{started.output.descriptor().get(), POLLIN, 0},
                                   {started.errors.descriptor().get(), POLLIN, 0},
                                   {started.process.descriptor(), POLLIN, 0}}};
    while (watched[2].revents == 0) {
        wait_until_ready(watched, deadline);
        if (watched[2].revents == 0 && deadline.passed()) {
            started.process.kill();
            return fail("the program did not end in time", ErrorKind::timed_out);
        }
        if (watched[0].revents != 0 && !read_some(started.output, finished.output)) watched[0].fd = -1;
        if (watched[1].revents != 0 && !read_some(started.errors, finished.errors)) watched[1].fd = -1;
    }
    finished.exit_code = started.process.wait();
    // Everything it wrote is in the pipes by now. Whoever else still holds them open is not waited for.
    read_what_is_there(started.output, finished.output);
    read_what_is_there(started.errors, finished.errors);
    return finished;
}

std::optional<std::filesystem::path> find_program(const std::filesystem::path& name) {
    const auto can_start = [](const auto& path) {
        return is_file(path) && ::access(path.c_str(), X_OK) == 0;
    };
    if (name.is_absolute()) return can_start(name) ? std::optional(name) : std::nullopt;
    for (const auto& folder : split_search_path(environment_bytes("PATH").value_or(""))) {
        if (folder.is_absolute() && can_start(folder / name)) return folder / name;
    }
    return std::nullopt;
}

bool wait_for_process(std::uint32_t id, Deadline deadline) {
    Descriptor process(static_cast<int>(::syscall(SYS_pidfd_open, static_cast<pid_t>(id), 0)));
    if (!process) return errno == ESRCH || errno == EINVAL || errno == ENOENT;
    return wait_until_ready(process.get(), POLLIN, deadline);
}

}  // namespace qv::platform
