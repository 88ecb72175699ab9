// A display that exists only in memory (Xvfb), for tests that open windows.
//
//     class HostTest : public testing::Test {
//     protected:
//         VirtualDisplay display;   // DISPLAY names it until the test ends
//     };
//
// The first member of the fixture, so that it outlives everything that uses it.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <iterator>
#include <stdexcept>
#include <string>

#include "platform/environment.h"

namespace qv::test {

class VirtualDisplay {
public:
    explicit VirtualDisplay(const std::string& screen = "1920x1080x24") {
        std::array<int, 2> number{};  // the server writes the display's number here once it is ready
        if (pipe2(number.data(), O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_adddup2(&files, number[1], 3);
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        const std::array<std::string, 8> words{"Xvfb",      "-displayfd", "3",       "-noreset",
                                               "-nolisten", "tcp",        "-screen", "0"};
        std::array<char*, std::size(words) + 2> arguments{};
        for (std::size_t i = 0; i < words.size(); ++i) arguments[i] = const_cast<char*>(words[i].c_str());
        arguments[words.size()] = const_cast<char*>(screen.c_str());
        const int failed = posix_spawnp(&server_, "Xvfb", &files, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&files);
        close(number[1]);
        std::string name = ":";
        for (char digit = 0; failed == 0 && read(number[0], &digit, 1) == 1 && digit != '\n';) name += digit;
        close(number[0]);
        if (failed != 0 || name.size() == 1) throw std::runtime_error("Xvfb does not start");
        setenv("DISPLAY", name.c_str(), 1);          // for this process
        platform::set_environment("DISPLAY", name);  // for those that it starts
    }
    ~VirtualDisplay() { stop(); }
    VirtualDisplay(const VirtualDisplay&) = delete;
    VirtualDisplay& operator=(const VirtualDisplay&) = delete;

    pid_t process() const { return server_; }

    // Takes the display away from under the program.
    void stop() {
        if (server_ == 0) return;
        kill(server_, SIGKILL);
        waitpid(server_, nullptr, 0);
        server_ = 0;
        unsetenv("DISPLAY");
    }

private:
    pid_t server_ = 0;
};

}  // namespace qv::test
