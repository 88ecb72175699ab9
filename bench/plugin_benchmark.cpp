// What a running plugin costs, and how fast mpv reads a film through the gate beside reading it directly.
// Runs the real program on a virtual display.
#include <fmt/core.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <thread>

#include "net/http_server.h"
#include "tests/app/player.h"
#include "tests/support/virtual_display.h"

using namespace qv;

namespace {

constexpr const char* script = R"js(
    const plugins = native("plugins");
    const mpv = native("mpv");
    const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
    const next = (source, event, wanted = () => true) => new Promise((done) => {
        const off = source.on(event, (value) => wanted(value) && (off(), done(value)));
    });
    async function timed(work) {
        const begin = performance.now();
        await work();
        return performance.now() - begin;
    }
    const median = (times) => times.sort((a, b) => a - b)[times.length >> 1];
    const show = (what, time) => console.log(`${what.padEnd(48)} ${time.toFixed(2).padStart(8)} ms`);

    const echo = "plugin.on('message', plugin.post); plugin.post(0)";
    const starts = [], firsts = [], trips = [], stops = [];
    for (let round = 0; round < 10; ++round) {
        const begin = performance.now();
        const isolate = isolates.start("echo#1", echo);
        starts.push(performance.now() - begin);
        await next(isolate, "message");
        firsts.push(performance.now() - begin);
        for (let n = 0; n < 200; ++n) trips.push(await timed(() => (isolate.post(n), next(isolate, "message"))));
        stops.push(await timed(() => (isolate.stop(), next(isolate, "end"))));
    }
    show("isolates.start returns", median(starts));
    show("the first message arrives", median(firsts));
    show("a message there and back", median(trips));
    show("from stop to end", median(stops));

    async function lateness() {
        let latest = 0;
        for (let n = 0; n < 200; ++n) latest = Math.max(latest, (await timed(() => sleep(10))) - 10);
        return latest;
    }
    show("the latest timer, without plugins", await lateness());
    const hostile = [isolates.start("spin#1", "for (;;) {}"),
                     isolates.start("flood#1", "for (;;) { plugin.post(1); native('pluginapi').storeAll(false); }")];
    show("the latest timer, beside a spin and a flood", await lateness());
    hostile.forEach((isolate) => isolate.stop());
    console.log("memory");
    const large = { text: "'x'.repeat(8e6)", lists: "Array(30000).fill({ n: 1, text: 'x'.repeat(240) })" };
    for (const kind in large) {
        const flood = isolates.start("flood#1", `const message = ${large[kind]}; for (;;) plugin.post(message)`);
        await next(flood, "message");
        show(`the latest timer, beside 8 MB ${kind}`, await lateness());
        flood.stop();
        await next(flood, "end");
    }
    console.log("memory");

    const { plugin, incumbent } = await plugins.inspect(folder);
    await plugins.install(folder, plugin.hash, incumbent, [], [], true);
    await plugins.grantOrigin(plugin.id, film, []);
    const login = `await plugin.fetch("${film}", { method: "HEAD" }); plugin.post(0)`;
    const fetcher = isolates.start(`${plugin.id}#${plugin.hash}`, login);
    await next(fetcher, "message");
    fetcher.stop();
    const { file } = await plugins.filmCookies(plugin.id, film, []);
    mpv.init([["ao", "null"], ["ytdl", false], ["demuxer", "lavf"], ["cookies", true], ["cookies-file", file],
              ["stream-dump", "/dev/null"]], []);
    const proxies = { directly: "", "through the gate": await plugins.filmProxy(plugin.id) };
    const reads = { directly: [], "through the gate": [] };
    for (let round = 0; round < 5; ++round) {
        for (const way in proxies) {
            mpv.setProperty("http-proxy", proxies[way]);
            reads[way].push(await timed(async () => {
                mpv.command("loadfile", [film]);
                const { reason } = await next(mpv, "event", ({ event }) => event === "end-file");
                if (reason === "error") console.log("the film was not read");
            }));
        }
    }
    for (const way in reads) show(`mpv reads 256 MiB ${way}`, median(reads[way]));

    const idle = Array.from({ length: 10 }, () => isolates.start("idle#1", echo));
    await Promise.all(idle.map((isolate) => next(isolate, "message")));
    console.log("idle");
)js";

constexpr std::uint64_t film_size = 256 << 20;

net::Task<Result<net::HttpAnswer>> serve(std::shared_ptr<const platform::File> film,
                                         net::IncomingRequest request) {
    net::HttpAnswer answer;
    answer.headers.add("set-cookie", "key=1");
    if (request.method == "GET" && request.headers.find("cookie") != "key=1") answer.status = 403;
    answer.body = net::HttpFile{film, 0, film_size};
    co_return answer;
}

void print_memory(std::uint32_t process, const char* file, const char* field, const char* label) {
    std::ifstream memory(fmt::format("/proc/{}/{}", process, file));
    for (std::string line; std::getline(memory, line);) {
        if (line.starts_with(field)) fmt::print("{} {}\n", label, line);
    }
}

void print_idle_cost(std::uint32_t player) {
    const platform::Command search{.program = "/usr/bin/pgrep", .arguments = {"-P", std::to_string(player)}};
    std::istringstream found(platform::run_program(search).value().output);
    const std::vector<pid_t> children{std::istream_iterator<pid_t>(found), {}};
    const auto milliseconds_used = [&] {
        double sum = 0;
        for (const pid_t child : children) {
            clockid_t clock{};
            timespec used{};
            if (::clock_getcpuclockid(child, &clock) == 0) ::clock_gettime(clock, &used);
            sum += static_cast<double>(used.tv_sec) * 1e3 + static_cast<double>(used.tv_nsec) / 1e6;
        }
        return sum;
    };
    std::this_thread::sleep_for(std::chrono::seconds(15));  // until the engine's helper thread has ended
    const double before = milliseconds_used();
    std::this_thread::sleep_for(std::chrono::seconds(10));
    fmt::print("{} idle isolates use {:.2f} ms of processor time in 10 s\n", children.size(),
               milliseconds_used() - before);
    print_memory(static_cast<std::uint32_t>(children.back()), "smaps_rollup", "Private_Dirty",
                 "one of them has");
}

}  // namespace

int main() {
    const test::VirtualDisplay display;
    const test::Player player;
    player.write("film", "");
    std::filesystem::resize_file(player.folder / "film", film_size);
    const auto film = std::make_shared<const platform::File>(
        platform::File::open(player.folder / "film", platform::OpenFor::reading).value());
    const net::HttpServer server(net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value(),
                                 std::bind_front(serve, film));

    player.write("demo/main.js", "// The benchmark hands in what runs.");
    player.write("demo/plugin.json", R"({"id": "demo", "name": "Demo", "version": "1.0.0", "api": 1,
                                         "userHosts": true, "permissions": [{"name": "net"}]})");
    player.write("interface.js", fmt::format("const folder = '{}/demo', film = 'http://{}/film'; {}",
                                             player.folder.native(), server.local().text(), script));
    auto command = player.command();
    command.environment.push_back({"QVUI_PAYLOAD", (player.folder / "interface.js").native()});
    command.output = platform::Stream::pipe;
    command.errors = platform::Stream::same;
    auto started = platform::start_program(command).value();
    for (auto line = started.output.next_line(); line && line != "idle"; line = started.output.next_line()) {
        if (line == "memory") {
            print_memory(started.process.id(), "status", "VmHWM", "the player so far:");
        } else {
            fmt::print("{}\n", *line);
        }
    }
    print_idle_cost(started.process.id());
}
