// What the interface host costs: the way to the script's first line, calls from script into the program and
// back, events on their way to a listener, and doing nothing.
//
//     build/release/host_benchmark            on the display at hand, or on one in memory
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <optional>
#include <thread>

#include <fmt/format.h>

#include "host/host.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "tests/support/virtual_display.h"

namespace {

using namespace std::chrono_literals;
using qv::Json;
using qv::JsonObject;
using qv::platform::Clock;

constexpr const char* script = R"(
const bench = native("bench");
bench.firstLine();

// The time of one call in microseconds, after a warm-up.
function time(work, count) {
    for (let i = 0; i < count / 10; ++i) work(i);
    const before = performance.now();
    for (let i = 0; i < count; ++i) work(i);
    return (performance.now() - before) * 1000 / count;
}

const track = { id: 3, title: "Director's commentary", lang: "en", selected: true, size: [1920, 1080] };
let sum = 0;
const own = (value) => { sum += value; return sum; };
bench.report("a function of the script's own", time(own, 200000), "µs");
bench.report("at-once command, no argument", time(() => bench.nothing(), 200000), "µs");
bench.report("at-once command, name and number", time((i) => bench.set("volume", i / 2), 200000), "µs");
bench.report("at-once command, record there and back", time(() => bench.same(track), 50000), "µs");

let before = performance.now();
for (let i = 0; i < 2000; ++i) await bench.later(i);
bench.report("by-promise command, one after the other", (performance.now() - before) / 2, "µs");

const count = 200000;
let heard = 0;
let inOrder = true;
before = performance.now();
await new Promise((done) => {
    bench.on("tick", ({ number }) => {
        inOrder &&= number === heard;
        if (++heard === count) done();
    });
    bench.emit(count);
});
bench.report(`events a second, ${inOrder ? "all in order" : "OUT OF ORDER"}`,
             count * 1000 / (performance.now() - before), "");
await bench.idle();
ui.close();
)";

double processor_ms() { return 1000.0 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

void print(std::string what, double value, std::string unit) {
    fmt::print("{:44}{:>12.{}f} {}\n", what, value, value < 1000 ? 2 : 0, unit);
}

}  // namespace

int main() {
    std::optional<qv::test::VirtualDisplay> display;
    if (std::getenv("DISPLAY") == nullptr) display.emplace();
    const auto folder = std::filesystem::temp_directory_path() / fmt::format("qv-bench-{}", ::getpid());
    if (!qv::platform::create_folders(folder)) return 1;
    const auto package = folder / "interface.js";
    if (!qv::platform::replace_file(package, script)) return 1;

    const auto start = Clock::now();
    const auto since_start = [start] {
        return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    };
    qv::host::Module bench("bench");
    bench.at_once("firstLine", {},
                  [&] { print("host::run to the first line of script", since_start(), "ms"); });
    bench.at_once("report", {"what", "value", "unit"}, print);
    bench.at_once("nothing", {}, [] {});
    bench.at_once("set", {"name", "value"}, [](std::string, double) {});
    bench.at_once("same", {"value"}, [](Json value) { return value; });
    bench.by_promise("later", {"value"}, [](int value) { return value; });
    bench.by_promise("emit", {"count"}, [](int count) {
        for (int number = 0; number < count; ++number) {
            qv::host::emit_module_event("bench", "tick",
                                        JsonObject{{"name", "time-pos"}, {"number", number}});
        }
    });
    bench.by_promise("idle", {}, [] {
        std::this_thread::sleep_for(500ms);
        const double before = processor_ms();
        std::this_thread::sleep_for(5s);
        print("processor time in 5 s of doing nothing", processor_ms() - before, "ms");
    });
    bench.event("tick");

    qv::host::Setup setup;
    setup.package = package;
    setup.data_folder = folder;
    setup.modules.push_back(std::move(bench));
    const auto end = qv::host::run(std::move(setup));
    if (!end) fmt::print(stderr, "{}\n", end.error().message());
    (void)qv::platform::remove_tree(folder);
    return end ? 0 : 1;
}
