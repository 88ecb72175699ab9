// How long the viewer waits for the interface, and what the player costs while nothing happens. Runs the real
// program on a virtual display.
//
// On a busy machine `chrt -r 10 build/release/start_benchmark` (as root) shows what an idle one would.
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/process_status.h"
#include "tests/support/virtual_display.h"

using namespace qv;
using namespace std::chrono_literals;

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

struct Running {
    platform::Started program;
    Milliseconds to_first_line;
};

// From the start of the process to the first line that it writes.
Running start(platform::Command command) {
    command.output = platform::Stream::pipe;
    const auto begin = platform::Clock::now();
    auto started = platform::start_program(command).value();
    if (!started.output.next_line()) throw std::runtime_error("it ended without a line");
    return {std::move(started), platform::Clock::now() - begin};
}

void print_starts(const char* what, const platform::Command& command) {
    std::vector<double> times;
    for (int i = 0; i < 20; ++i) times.push_back(start(command).to_first_line.count());
    std::ranges::sort(times);
    fmt::print("{:<42} {:6.1f} ms, the slowest of {} {:6.1f} ms\n", what, times[times.size() / 2],
               times.size(), times.back());
}

// Leaves the player alone once the viewer's pointer has crossed its window and the script engine has put its
// spare threads to rest, which it does after ten seconds.
void print_idle_time(const char* what, const platform::Command& command) {
    const auto started = platform::start_program(command).value();
    std::this_thread::sleep_for(3s);
    if (std::system("xdotool mousemove 100 100 mousemove 300 200") != 0) throw std::runtime_error("xdotool");
    std::this_thread::sleep_for(12s);
    const test::ProcessStatus status(started.process.id());
    const auto before = status.processor_time();
    std::this_thread::sleep_for(10s);
    fmt::print("{:<42} {:6.1f} ms\n", what, (status.processor_time() - before).count());
}

}  // namespace

int main() {
    const test::VirtualDisplay display;
    auto folder = (std::filesystem::temp_directory_path() / "quorvane-start-XXXXXX").native();
    if (!mkdtemp(folder.data())) return 1;
    std::ofstream(folder + "/interface.js") << "console.log('here');\n";

    platform::Command player{.program = platform::program_path().value().parent_path() / "quorvane2"};
    player.environment = {{"QVUI_DATA_DIR", folder + "/data"},
                          {"QVUI_PAYLOAD", folder + "/interface.js"},
                          {"DISPLAY", std::getenv("DISPLAY")}};

    print_starts("a process that only writes a line", {.program = "/bin/echo", .arguments = {"here"}});
    print_starts("the interface's first line of script", player);

    print_idle_time("10 idle seconds of the smallest interface", player);
    std::erase_if(player.environment, [](const auto& change) { return change.name == "QVUI_PAYLOAD"; });
    print_idle_time("10 idle seconds of the usual one, with mpv", player);
    std::filesystem::remove_all(folder);
}
