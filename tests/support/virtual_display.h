// A display that exists only in memory (Xvfb), for tests that open windows.
//
//     class HostTest : public testing::Test {
//     protected:
//         VirtualDisplay display;   // DISPLAY names it until the test ends
//     };
//
// The first member of the fixture, so that it outlives everything that uses it.
#pragma once

#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "platform/environment.h"
#include "platform/processes.h"

namespace qv::test {

class VirtualDisplay {
public:
    explicit VirtualDisplay(const std::string& screen = "1920x1080x24", std::vector<std::string> options = {})
        : server_(platform::start_program({.program = "/usr/bin/Xvfb",
                                           .arguments = with_usual(std::move(options), screen),
                                           .output = platform::Stream::pipe})
                      .value()) {
        const auto number = server_.output.next_line();  // comes once it is ready
        if (!number) throw std::runtime_error("Xvfb does not start");
        const std::string name = ":" + *number;
        setenv("DISPLAY", name.c_str(), 1);          // for this process
        platform::set_environment("DISPLAY", name);  // for those that it starts
    }
    ~VirtualDisplay() { stop(); }
    VirtualDisplay(const VirtualDisplay&) = delete;
    VirtualDisplay& operator=(const VirtualDisplay&) = delete;

    pid_t process() const { return static_cast<pid_t>(server_.process.id()); }

    // Takes the display away from under the program.
    void stop() {
        if (server_.process.wait_before(std::chrono::seconds(0))) return;
        ::kill(process(), SIGTERM);  // it clears away its files
        if (!server_.process.wait_before(std::chrono::seconds(5))) server_.process.kill();
        unsetenv("DISPLAY");
        platform::remove_environment("DISPLAY");
    }

private:
    static std::vector<std::string> with_usual(std::vector<std::string> options, const std::string& screen) {
        options.insert(options.end(),
                       {"-displayfd", "1", "-noreset", "-nolisten", "tcp", "-screen", "0", screen});
        return options;
    }

    platform::Started server_;
};

}  // namespace qv::test
