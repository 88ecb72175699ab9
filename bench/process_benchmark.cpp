// How long it takes to run a program to its end, from a process that holds a gigabyte, next to the system's
// plain ways of doing it. Neither of those makes the program end together with this one.
#include <fmt/core.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/processes.h"

namespace {

constexpr char program[] = "/bin/true";

void with_start_program() { qv::platform::start_program({.program = program})->process.wait(); }

void with_posix_spawn() {
    char name[] = "true";
    char* const arguments[]{name, nullptr};
    pid_t id = 0;
    ::posix_spawn(&id, program, nullptr, nullptr, arguments, environ);
    ::waitpid(id, nullptr, 0);
}

void with_fork() {
    const pid_t id = ::fork();
    if (id == 0) {
        ::execl(program, "true", nullptr);
        ::_exit(127);
    }
    ::waitpid(id, nullptr, 0);
}

void measure(const char* name, void (*run)()) {
    using namespace std::chrono;
    constexpr int rounds = 200;
    std::vector<double> times;
    for (int i = 0; i < rounds; ++i) {
        const auto start = qv::platform::Clock::now();
        run();
        times.push_back(duration<double, std::milli>(qv::platform::Clock::now() - start).count());
    }
    std::ranges::sort(times);

    const auto start = qv::platform::Clock::now();
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread) {
            threads.emplace_back([run] {
                for (int i = 0; i < rounds; ++i) run();
            });
        }
    }
    const double seconds = duration<double>(qv::platform::Clock::now() - start).count();
    fmt::print("{:14} {:7.2f} ms each (median), {:5.0f} a second from 4 threads\n", name, times[rounds / 2],
               4 * rounds / seconds);
}

}  // namespace

int main() {
    const std::string much(std::size_t{1} << 30, 'x');
    measure("start_program", with_start_program);
    measure("posix_spawn", with_posix_spawn);
    measure("fork and exec", with_fork);
    return much.empty() ? 1 : 0;
}
