// Starting other programs, ending them, and waiting for processes.
//
//     Command command{.program = ffmpeg, .arguments = {"-i", film, …}, .output = Stream::pipe};
//     QV_TRY(auto started, start_program(command));
//     while (auto line = started.output.next_line()) …
//     if (started.process.wait() != 0) …
//
// A program gets exactly the arguments given; no shell takes part and PATH is not searched. It inherits
// nothing but the three standard streams. Any thread may start one; it takes about a millisecond.
//
// Every user of this machine can read the arguments, but not the environment. So what the viewer watches does
// not belong there: src/media/ffmpeg/unnamed_inputs.h hides it from ffmpeg's.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/pipe.h"

namespace qv::platform {

enum class Stream {
    none,  // the null device
    same,  // this process's own
    pipe,  // a pipe to this process
};

enum class Life {
    // Ends when this process ends, also by a crash, and when its last Process object goes. What it has
    // started itself ends with it, except after a crash.
    with_player,
    on_its_own,  // in a session of its own; goes on after this process
};

struct Command {
    std::filesystem::path program;
    std::vector<std::string> arguments{};  // without the program's name
    std::filesystem::path folder{};        // where it runs; empty: where this process runs
    std::vector<EnvironmentChange> environment{};
    Stream input = Stream::none;
    Stream output = Stream::none;
    Stream errors = Stream::none;
    Life life = Life::with_player;
};

// A program that was started here. Copies speak of the same one, and any thread may use any of them: while
// one waits, another may kill.
class Process {
public:
    std::uint32_t id() const;

    // Waits until it has ended and returns its exit code; 128 and the signal's number when a signal ended it.
    // What it had started itself and left behind ends with it, unless its life is its own.
    int wait() const;
    // The same, but nothing when the deadline passes first.
    std::optional<int> wait_before(Deadline deadline) const;

    // Asks it, and what it has started, to end (SIGTERM), and does not wait for that.
    void ask_to_end() const;

    // Ends it at once, together with what it has started. Does nothing once it has ended. wait() is still
    // worth while: afterwards its files are closed.
    void kill() const;

    // Readable, for poll() and its like, once the program has ended. It stays the Process's.
    int descriptor() const;

private:
    friend Result<struct Started> start_program(const Command& command);
    struct State;
    explicit Process(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

struct Started {
    Process process;
    // Each is empty unless the command asked for a pipe. Read output and errors at the same time: a program
    // whose one pipe is full stands still.
    PipeWriter input;
    PipeReader output;
    PipeReader errors;
};

// Called before the first film opens. Otherwise the first start of a program waits for the disks of all films
// that are open then, and one may have gone silent.
void prepare_to_start_programs();

// Fails with the system's words when the program cannot be started.
Result<Started> start_program(const Command& command);

struct Finished {
    int exit_code = 0;
    std::string output;
    std::string errors;
};
// Waits for a program's end and collects what it writes to its pipes. It is killed, with what it has started,
// when `stop` is requested, and when the deadline passes first: then this fails with ErrorKind::timed_out.
Result<Finished> finish_program(Started started, Deadline deadline = Deadline::never(),
                                std::stop_token stop = {});
// Starts a program with pipes for both outputs, and finishes it.
Result<Finished> run_program(Command command, Deadline deadline = Deadline::never(),
                             std::stop_token stop = {});

// The program behind a full path, or behind a name on the PATH, where relative folders are passed over.
// Nothing for a file that may not be started, as on a disk that the system keeps free of programs.
std::optional<std::filesystem::path> find_program(const std::filesystem::path& name);

// Waits for any process of this system by its id, child or not. True when it has ended or never existed;
// false when the deadline came first, or when the system does not let us know.
//     const bool runs = !wait_for_process(id, 0s);
bool wait_for_process(std::uint32_t id, Deadline deadline);

}  // namespace qv::platform
