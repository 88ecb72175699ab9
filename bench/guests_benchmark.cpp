// Ten windows of one player at work: how soon they are open, and how soon the first player's interface hears
// what changed in the others. Runs the real program on a virtual display, without mpv.
#include <fmt/core.h>
#include <stdlib.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/virtual_display.h"

using namespace qv;

namespace {

// Each window sends 50 changes, one every 100 ms, and closes. The first player closes after the last one.
constexpr const char* interface = R"(
    const mpv = native("mpv");
    const windows = 10, changes = 50;
    const pause = (time) => new Promise((done) => setTimeout(done, time));
    if (mpv.isGuest()) {
        await pause(2000);  // while libmpv is being loaded, threads start slowly
        for (let n = 1; n <= changes; ++n) {
            await pause(100);
            await mpv.saveGuestChanges(JSON.stringify({ n, at: Date.now(), changes: [] }));
        }
        ui.close();
    } else {
        let heard = 0;
        mpv.on("window", () => {
            for (const text of mpv.takeGuestChanges()) {
                console.log(`change ${Date.now() - JSON.parse(text).at}`);
                if (++heard === windows * changes) ui.close();
            }
        });
        for (let i = 0; i < windows; ++i) {
            const start = performance.now();
            await mpv.openWindow([]);
            console.log(`window ${performance.now() - start}`);
        }
    }
)";

void print(const char* what, std::vector<double> times) {
    if (times.empty()) return;
    std::ranges::sort(times);
    fmt::print("{:<42} {:6.1f} ms, 99 of 100 {:6.1f} ms, the slowest of {} {:6.1f} ms\n", what,
               times[times.size() / 2], times[times.size() * 99 / 100], times.size(), times.back());
}

}  // namespace

int main() {
    const test::VirtualDisplay display;
    auto folder = (std::filesystem::temp_directory_path() / "quorvane-guests-XXXXXX").native();
    if (!mkdtemp(folder.data())) return 1;
    std::ofstream(folder + "/interface.js") << interface;

    auto started = platform::start_program(
        {.program = platform::program_path().value().parent_path() / "quorvane2",
         .environment = {{"QVUI_DATA_DIR", folder + "/data"}, {"QVUI_PAYLOAD", folder + "/interface.js"}},
         .output = platform::Stream::pipe});
    if (!started) return 1;
    std::vector<double> windows, changes;
    while (auto line = started->output.next_line()) {
        if (line->starts_with("window ")) windows.push_back(std::stod(line->substr(7)));
        if (line->starts_with("change ")) changes.push_back(std::stod(line->substr(7)));
    }
    print("to start another window", std::move(windows));
    print("a change on its way to the first player", std::move(changes));
    std::filesystem::remove_all(folder);
}
