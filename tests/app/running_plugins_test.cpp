// Plugins at work in the real program: their processes, their cookies and their films.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <atomic>
#include <csignal>

#include "net/race.h"
#include "net/runtime.h"
#include "net/tcp.h"
#include "platform/descriptor.h"
#include "platform/file_lock.h"
#include "tests/app/plugin_script.h"
#include "tests/app/scripted_player.h"
#include "tests/support/episode.h"
#include "tests/support/keyring_session.h"
#include "tests/support/network_namespace.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/swarm.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

struct RunningPlugins : ScriptedPlayer {
    RunningPlugins() {
        for (const char* name : {"no_proxy", "NO_PROXY", "http_proxy", "all_proxy", "ALL_PROXY"}) {
            player.environment.push_back({name, std::nullopt});
        }
        if (played_part() != "keyring")
            player.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"});
        for (const char* id : {"one", "two"}) write_obedient_plugin(player, id);
    }

    std::string with_helpers(const std::string& script) const {
        return script_tools + plugin_script(server.url()) + "try {" + script +
               "} catch (error) { console.log(error); } ui.close();";
    }
    std::string output_of(const std::string& script) { return run(with_helpers(script)).output; }

    StandInService server;
};

TEST_F(RunningPlugins, TheExampleInstallsAndRunsItsPlugin) {
    const std::string example = platform::read_file(QV_SOURCE_FOLDER "/interface/examples/plugin.js").value();
    for (const char* count : {"1", "2"}) {
        const auto done = run(example, {QV_SOURCE_FOLDER "/interface/examples/hello"});
        EXPECT_EQ(done.output, fmt::format("Hello, viewer! This is greeting {}.\n", count)) << done.errors;
    }
}

TEST_F(RunningPlugins, APluginHasItsOwnThingsAndNoOthers) {
    EXPECT_EQ(output_of(R"js(
        await install("one");
        await install("two");
        await inside("one", "api.storeSet(false, 'key', 'mine')");
        const get = "api.storeGet(false, 'key')";
        console.log(await inside("one", get), await inside("two", get));
        console.log(await inside("one", get, "old"));
        console.log(await inside("one", "api.storeGet('no', 'key')"));
        console.log(await inside("one", "native('plugins').remove({ get id() { throw 'looked at'; } })"));
        console.log(await inside("one", "[typeof ui, typeof localStorage, typeof isolates, typeof setTimeout]"));
        await plugins.setPermission("one", "storage", false);
        console.log(await inside("one", get));
        for (const words of [["", ""], ["one"]]) {
            try { isolates.start(...words); } catch (error) { console.log(error.message); }
        }
    )js"),
              R"(mine null
the plugin one was replaced while this copy of it ran: its calls are refused
native:pluginapi.storeGet: argument 1: invalid type: string "no", expected a boolean
native:plugins is the player's own
["undefined","undefined","undefined","undefined"]
the plugin one has no permission "storage"
an isolate needs a name
native:isolates.start: argument 2: invalid type: null, expected a string
)");
}

TEST_F(RunningPlugins, WebAssemblyAnswers) {
    EXPECT_EQ(output_of(R"js(
        await install("one");
        console.log(await inside("one", `(async () => {
            const head = [0, 97, 115, 109, 1, 0, 0, 0];
            const code = new Uint8Array([...head, 1, 5, 1, 96, 0, 1, 127, 3, 2, 1, 0, 7, 5, 1, 1, 102, 0, 0,
                                         10, 6, 1, 4, 0, 65, 42, 11]);  // exports f = () => 42
            const compiled = await WebAssembly.instantiate(await WebAssembly.compile(code));
            const { module, instance } = await WebAssembly.instantiate(code);
            const fault = await WebAssembly.compile(new Uint8Array(head.slice(1))).catch((error) => error.name);
            return [compiled.exports.f(), instance.exports.f(), WebAssembly.Module.exports(module).length, fault];
        })()`));
    )js"),
              "[42,42,1,\"CompileError\"]\n");
}

TEST_F(RunningPlugins, ThePluginsLastWordCounts) {
    EXPECT_EQ(output_of(R"js(
        await install("one");
        console.log(await inside("one", `(async () => {
            for (let n = 0; n < 100; ++n) {
                api.storeSet(false, "key", "early");
                api.storeSet(false, "key", "late");
                if (await api.storeGet(false, "key") !== "late") return "early";
            }
            return "late";
        })()`));
    )js"),
              "late\n");
}

TEST_F(RunningPlugins, ASecretComesBackToItsPluginAlone) {
    if (rerun_with_keyring()) return;
    EXPECT_EQ(output_of(R"js(
        await install("one");
        await install("two");
        await inside("one", "api.secretSet('key', 'mine')");
        console.log(await inside("one", "api.secretGet('key')"), await inside("two", "api.secretGet('key')"));
    )js"),
              "mine null\n");
}

TEST_F(RunningPlugins, ADamagedStateCostsThemNothingAndBringsNoneBack) {
    if (rerun_with_keyring()) return;
    const std::string show = R"js(
        console.log((await plugins.list()).map(({ id }) => id), await inside("one", "api.storeGet(false, 'key')"),
                    await inside("one", "api.secretGet('key')"));
    )js";
    const std::string shown = "[\"one\"] kept hushed\n";
    EXPECT_EQ(output_of(R"js(
        await install("one");
        await install("two");
        await inside("one", "api.storeSet(false, 'key', 'kept')");
        await inside("one", "api.secretSet('key', 'hushed')");
        await plugins.remove("two");
    )js" + show),
              shown);
    std::filesystem::resize_file(player.folder / "data/plugins/state.json", 100);
    EXPECT_EQ(output_of(show), shown);
    EXPECT_EQ(output_of(show), shown);
}

TEST_F(RunningPlugins, ChangesThatWaitForTheKeyringHoldUpNoExit) {
    // Whoever connects there gets no answer.
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const std::string path = player.folder / "bus";
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const platform::Descriptor bus(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(bus.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(bus.get(), 8), 0);
    player.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", "unix:path=" + path});
    player.write("data/plugins/state.json",
                 R"({"leaving": {"one": {"generation": 1, "secrets": ["key"], "vault": 2}}})");
    const auto done = run(with_helpers(R"js(
        install("one").catch(() => 0);
        for (let n = 0; n < 8; ++n) plugins.remove("one").catch(() => 0);
        await sleep(500);
    )js"));
    EXPECT_EQ(done.exit_code, 0) << done.errors;
}

TEST_F(RunningPlugins, AWindowThatFrozeWithTheirLockHoldsUpNeitherTheirListNorTheExit) {
    std::filesystem::create_directories(player.folder / "data/plugins");
    const auto frozen = platform::FileLock::try_exclusive(player.folder / "data/plugins/.state.lock");
    const auto done = run(with_helpers(R"js(
        const start = performance.now();
        await plugins.list();
        for (let n = 0; n < 8; ++n) plugins.remove("one").catch(() => 0);
        await sleep(100);
        await plugins.list();
        console.log(performance.now() - start < 4500);  // a change alone waits for 5 s
    )js"));
    EXPECT_EQ(done.output, "true\n");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
}

// Starts a script, lets `act` follow its first message, and reports how it ended.
const std::string watch_end = R"js(
    async function end(main, act) {
        const isolate = isolates.start("bad#1", main);
        if (act) once(isolate, "message").then(() => act(isolate));
        console.log((await once(isolate, "end")).error);
    }
)js";

TEST_F(RunningPlugins, EndlessScriptsEndAndHarmNobody) {
    EXPECT_EQ(output_of(watch_end + R"js(
        const stop = (isolate) => sleep(50).then(isolate.stop);
        await end("plugin.post(1); for (;;) {}", stop);
        await end("plugin.post(1); for (;;) await 0", stop);
        await end("for (;;) plugin.post('x'.repeat(1000))", stop);
        await end("plugin.post(1); for (;;) native('pluginapi').storeAll(false)", stop);
        await end("for (;;) plugin.post('x'.repeat(1 << 20))", (isolate) => isolate.stop());

        const counter = isolates.start("good#1", "for (let n = 0; n < 1000; ++n) plugin.post(n)");
        let next = 0;
        await new Promise((done) => counter.on("message", (n) => n === next && ++next === 1000 && done()));
    )js"),
              "null\nnull\nnull\nnull\nnull\n");
}

TEST_F(RunningPlugins, FaultyAndOversizedScriptsEndWithAReason) {
    EXPECT_EQ(output_of(watch_end + R"js(
        await end("await 0;\nthrow new Error('late')");
        await end("plugin.on('message', () => { throw 'plain'; }); plugin.post(1)", (isolate) => isolate.post(2));
        await end("\n\nlet a = ;");
        await end("plugin.post('x'.repeat(9 << 20))");
        await end("plugin.post(Array(1e6).fill(0))");
        await end("native('pluginapi').storeAll(Array(1e6).fill(0))");
        await end("plugin.post(1); for (;;) {}", (isolate) => {
            for (let count = 0; count < 34; ++count) isolate.post("x".repeat(1 << 20));
        });
        const caller = isolates.start("bad#1", "for (;;) native('pluginapi').storeAll('the error quotes this'.repeat(500))");
        const { error } = await once(caller, "end");
        // Where the machine is so busy that it needs a minute for these calls, it is the answers that are too many.
        const isTrue = /^bad#1: it (made thousands of calls without reading an answer|left 32 MiB unread)$/.test(error);
        console.log(isTrue || error);
    )js"),
              R"(bad#1:2: Error: late
bad#1: plain
bad#1:3: SyntaxError: Unexpected token ';'
bad#1: it sent more than 8 MiB at once
bad#1: it sent more than 100,000 values at once
bad#1: it sent more than 100,000 values at once
bad#1: it left 32 MiB unread
true
)");
}

TEST_F(RunningPlugins, HearsWhatItWasAskedBeforeItListened) {
    EXPECT_EQ(output_of(R"js(
        await install("one");
        const { hash } = await plugins.source("one");
        const isolate = isolates.start(`one#${hash}`, `
            await native("pluginapi").storeGet(false, "key");
            plugin.on("message", (text) => plugin.post(text + mark));
            const mark = "!";
        `);
        const heard = [];
        const hasBoth = new Promise((done) => isolate.on("message", (text) => heard.push(text) === 2 && done()));
        for (const text of ["first", "second"]) isolate.post(text);
        await Promise.race([hasBoth, sleep(10000)]);
        console.log(heard.join());
    )js"),
              "first!,second!\n");
}

TEST_F(RunningPlugins, AnswersWaitForABusyPlugin) {
    EXPECT_EQ(output_of(R"js(
        await install("one");
        console.log(await inside("one", `(async () => {
            await api.storeSet(false, "key", "x".repeat(1000000));
            const answers = Array.from({ length: 36 }, () => api.storeAll(false));
            for (const end = Date.now() + 1000; Date.now() < end;);
            for (let n = 0; n < 30000; ++n) answers.push(api.secretGet("none"));
            return (await Promise.all(answers)).length;
        })()`));
    )js"),
              "30036\n");
}

TEST_F(RunningPlugins, SlowRequestsHoldUpNothingElse) {
    server.answer("/slow", http_silence);
    EXPECT_EQ(output_of(R"js(
        await install("one");
        const began = Date.now();
        console.log(await inside("one", `for (let n = 0; n < 2000; ++n) plugin.fetch("${server}/slow"); "first results"`));
        console.log(await inside("one", `plugin.fetch("${server}/slow"); api.storeGet(false, "key")`));
        console.log(Date.now() - began < 20000);
    )js"),
              "first results\nnull\ntrue\n");
}

TEST_F(RunningPlugins, ALargeMessageArrivesWholeButInSmallPieces) {
    EXPECT_EQ(output_of(R"js(
        const make = () => {
            const long = 'é"\\,😀'.repeat(30000), rows = Array.from({ length: 9000 }, (_, n) => ({ n, name: `row ${n}` }));
            const wide = Object.fromEntries(rows.map(({ n, name }) => [name, n]));
            return [1, long, [[rows]], { ["__proto__"]: rows, [long]: null, wide, ["__proto__" + 1]: 2 },
                    { ["__proto__"]: 3, long }, "x".repeat(4 << 20), null];
        };
        const isolate = isolates.start("large#1", `plugin.post(0); plugin.post((${make})()); plugin.post("last")`);
        const heard = [];
        let pieces = 0, largest = 0;
        native("isolates").on("piece", (piece) => {
            ++pieces;
            largest = Math.max(largest, JSON.stringify(piece).length);
        });
        await new Promise((done) => isolate.on("message", (value) => {
            heard.push(value);
            if (value === "last") done();
        }));
        console.log(heard.length, JSON.stringify(heard[1]) === JSON.stringify(make()), pieces > 100, largest < 64 << 10);
    )js"),
              "3 true true true\n");
}

TEST_F(RunningPlugins, BytesArriveAsNumbersAndAMessageMayFillItsLimit) {
    EXPECT_EQ(output_of(R"js(
        async function posted(expression) {
            const isolate = isolates.start("full#1", `plugin.post(${expression})`);
            return Promise.race([once(isolate, "message"), once(isolate, "end").then(({ error }) => error)]);
        }
        const numbers = await posted("new Uint8Array(5000).map((_, n) => n % 251)");
        console.log(numbers.length, numbers.every((value, n) => value === n % 251));
        console.log((await posted("'x'.repeat((8 << 20) - 20)")).length);
    )js"),
              "5000 true\n8388588\n");
}

TEST_F(RunningPlugins, AKilledProcessIsReportedAndAKilledPlayerLeavesNone) {
    auto started = start(command(with_helpers(R"js(
        for (;;) {
            const isolate = isolates.start("spin#1", "plugin.post('runs'); for (;;) {}");
            isolate.on("message", console.log);
            console.log((await once(isolate, "end")).error);
        }
    )js")));
    const auto child = [&] {
        const auto found = platform::run_program(
            {.program = "/usr/bin/pgrep", .arguments = {"-n", "-P", std::to_string(started.process.id())}});
        return static_cast<std::uint32_t>(std::stoul(found.value().output));
    };
    ASSERT_EQ(started.output.next_line(), "runs");
    EXPECT_EQ(player.text_of(fmt::format("/proc/{}/oom_score_adj", child())), "1000\n");
    ::kill(static_cast<pid_t>(child()), SIGKILL);
    EXPECT_EQ(started.output.next_line(), "spin#1: its process ended");
    ASSERT_EQ(started.output.next_line(), "runs");
    const std::uint32_t second = child();
    started.process.kill();
    EXPECT_TRUE(platform::wait_for_process(second, 20s));
}

TEST_F(RunningPlugins, OneThatTakesEverMoreMemoryIsEnded) {
    EXPECT_EQ(output_of(R"js(
        const isolate = isolates.start("big#1", "for (const all = [];;) all.push(new Uint8Array(8 << 20).fill(1))");
        console.log((await once(isolate, "end")).error);
    )js"),
              "big#1: it took more than 2 GiB of memory\n");
}

TEST_F(RunningPlugins, CookiesLastUntilThePluginIsRemoved) {
    server.answer(
        "/login",
        http_answer(302, "", "Set-Cookie: a=1; Max-Age=999\r\nSet-Cookie: b=2\r\nLocation: /me\r\n"));
    server.answer_with("/me", [](const std::string& request) {
        return http_answer(200, request.contains("Cookie: a=1; b=2\r\n") ? "known" : "unknown");
    });
    const std::string show = "console.log((await plugins.filmCookies('one', server, []))?.values);";
    EXPECT_EQ(output_of(R"js(
        await install("one");
        await install("two");
        console.log((await inside("one", `plugin.fetch("${server}/login")`)).text);
        console.log((await inside("two", `plugin.fetch("${server}/me")`)).text);
    )js" + show),
              "known\nunknown\n[\"a=1\",\"b=2\"]\n");

    player.write("data/partitions/orphan.json", "[]");
    EXPECT_EQ(output_of("await plugins.list();" + show), "[\"a=1\"]\n");
    EXPECT_FALSE(player.has("data/partitions/orphan.json"));
    EXPECT_EQ(output_of("await plugins.remove('one'); await install('one');" + show), "undefined\n");
    for (const auto& entry : std::filesystem::directory_iterator(player.folder / "data/partitions"))
        EXPECT_NE(entry.path().extension(), ".json") << entry;
}

// One window removes and installs the plugin, which then runs in the other.
TEST_F(RunningPlugins, APluginThatIsInstalledAnewMeetsNothingOfTheEarlierOneInAnyWindow) {
    if (rerun_with_keyring()) return;
    server.answer("/login", http_answer(200, "", "Set-Cookie: a=1; Max-Age=999\r\nSet-Cookie: b=2\r\n"));
    server.answer_with("/me", [](const std::string& request) {
        return http_answer(200, request.contains("Cookie") ? "known" : "unknown");
    });
    EXPECT_EQ(output_of(R"js(
        const me = async () => (await inside("one", `plugin.fetch("${server}/me")`)).text;
        if (mpv.isGuest()) {
            await plugins.remove("one");
            await install("one");
            await install("two");
        } else {
            await install("one");
            await inside("one", `plugin.fetch("${server}/login")`);
            await inside("one", "api.secretSet('key', 'mine')");
            console.log(await me(), await inside("one", "api.secretGet('key')"));
            const { main, hash } = await plugins.source("one");
            const earlier = isolates.start(`one#${hash}`, main);
            earlier.post("api.storeSet(false, 'key', 'mine')");
            await once(earlier, "message");
            await mpv.openWindow([]);
            await until(async () => (await plugins.list()).some(({ id }) => id === "two"));
            console.log(await me(), await inside("one", "api.secretGet('key')"));
            earlier.post("api.storeSet(false, 'key', 'mine')");
            console.log(await once(earlier, "message"), await inside("one", "api.storeGet(false, 'key')"));
        }
    )js"),
              "known mine\nunknown null\n"
              "the plugin one was replaced while this copy of it ran: its calls are refused null\n");
}

TEST_F(RunningPlugins, AFilmPlaysThroughTheGateWithItsCookies) {
    StandInService secure(Scheme::https, "IP:127.0.0.1");
    StandInService home;
    make_film(player.folder / "film.mkv", "1");
    server.serve_file("/films/a.mkv", player.folder / "film.mkv");
    secure.serve_file("/a.mkv", player.folder / "film.mkv");
    static_cast<void>(secure.environment(player.folder / "trusted.pem"));  // only the file is wanted
    server.answer(
        "/login",
        http_answer(200, "", "Set-Cookie: all=secret1\r\nSet-Cookie: films=secret2; Path=/films\r\n"));
    server.answer("/list.m3u8", http_answer(200, "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n" +
                                                     home.url("/a.ts") + "\n#EXT-X-ENDLIST\n"));
    secure.answer("/moved", http_redirect("/a.mkv"));
    std::filesystem::create_directories(player.folder / "data/cache/logs");
    server.answer("/away", http_redirect(home.url("/")));

    EXPECT_EQ(
        output_of("const secure = '" + secure.url() + R"js(';
        await install("one");
        await plugins.grantOrigin("one", secure, []);
        await inside("one", `plugin.fetch("${server}/login")`);
        const film = `${server}/films/a.mkv`;
        const { file, values } = await plugins.filmCookies("one", film, [secure]);
        mpv.init([["ao", "null"], ["ytdl", false], ["demuxer", "lavf"], ["tls-verify", true], ["cookies", true],
                  ["tls-ca-file", `${here}/trusted.pem`], ["cookies-file", file], ["keep-open", true],
                  ["log-file", `${here}/data/cache/logs/mpv.log`]], []);
        mpv.setProperty("http-proxy", await plugins.filmProxy("one"));
        console.log(await play(film));
        mpv.command("set", ["cookies-file", file]);
        console.log(await play(`${secure}/moved`));
        mpv.setProperty("cookies-file", "");
        mpv.command("loadfile", [film, "replace", `pause=no,cookies-file=${file}`]);
        await new Promise((done) => mpv.on("event", ({ event }) => event === "playback-restart" && done()));
        console.log(await play(`${server}/away`), await play(`${server}/list.m3u8`));
        console.log(await plugins.refusals("one"));
        await plugins.blankLog(values, film);
    )js"),
        fmt::format("true\ntrue\nfalse false\n[\"a film was not opened: 127.0.0.1:{} is not an address this "
                    "plugin may reach\"]\n",
                    home.port()));

    auto requests = server.requests();
    std::erase_if(requests, [](const std::string& request) { return !request.starts_with("GET /films/"); });
    EXPECT_GE(requests.size(), 2U);
    EXPECT_THAT(requests, testing::Each(AllOf(HasSubstr("all=secret1"), HasSubstr("films=secret2"))));
    EXPECT_THAT(secure.requests(),
                AllOf(testing::SizeIs(testing::Ge(2)), testing::Each(HasSubstr("Cookie: all=secret1\r\n"))));
    EXPECT_THAT(home.requests(), testing::IsEmpty());
    EXPECT_THAT(player.text_of("data/cache/logs/mpv.log"),
                AllOf(HasSubstr("****"), Not(HasSubstr("secret1")), Not(HasSubstr("film:"))));

    player.environment.push_back({"NO_PROXY", "localhost"});
    EXPECT_THAT(output_of("await plugins.filmProxy('one')"), HasSubstr("was started with NO_PROXY set"));
}

// The script that sets the options for the film `url` of the plugin `id`, as it stands in the manual.
std::string film_options() {
    const std::string manual = platform::read_file(QV_SOURCE_FOLDER "/interface/README.md").value();
    const std::size_t begin = manual.find("const cookies = await plugins.filmCookies");
    return manual.substr(begin, manual.find(R"(mpv.command("loadfile")", begin) - begin);
}

TEST_F(RunningPlugins, NoContainerLeadsRoundTheGate) {
    auto home = net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value();
    const std::string place = home.local().text();
    make_film(player.folder / "film.mkv", "1");
    server.serve_file("/film", player.folder / "film.mkv");
    server.answer("/concat", http_answer(200, "ffconcat version 1.0\nfile away\n"));
    server.answer("/away", http_redirect("http://" + place));
    server.answer("/edl", http_answer(200, "# mpv EDL v0\nrtmp://" + place + "/a\n"));

    EXPECT_EQ(output_of(R"js(
        await install("one");
        const id = "one", url = `${server}/film`;
        mpv.init([["ao", "null"], ["keep-open", true], ["network-timeout", 1]], []);
    )js" + film_options() +
                        R"js(
        console.log(await play(`${server}/concat`), await play(`${server}/edl`), await play(url));
        for (const command of ["sub-add", "audio-add"]) {
            try { mpv.command(command, [`${server}/edl`]); } catch { console.log("refused"); }
        }
    )js"),
              "false false true\nrefused\nrefused\n");
    EXPECT_FALSE(net::block_on(net::with_timeout(50ms, home.accept())));
}

// The server gives playback a film, and may give the preview's core something else at the same address.
TEST_F(RunningPlugins, APreviewStaysBehindTheGate) {
    auto home = net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value();
    const std::string place = home.local().text();
    make_film(player.folder / "film.mkv", "1");
    const std::string film = player.text_of("film.mkv");
    const std::string tricks[] = {http_redirect("http://" + place),
                                  http_answer(200, "# mpv EDL v0\nrtmp://" + place + "/a\n"),
                                  http_answer(200, "ffconcat version 1.0\nfile away\n")};
    for (std::size_t i = 0; i < std::size(tricks); ++i) {
        server.answer_with(
            fmt::format("/{}", i),
            [film, trick = tricks[i], asked = std::make_shared<std::atomic<int>>()](const std::string&) {
                return ++*asked == 1 ? http_answer(200, film) : trick;
            });
    }
    server.answer("/away", tricks[0]);
    server.answer("/login", http_answer(200, "", "Set-Cookie: all=secret\r\n"));
    server.serve_file("/film", player.folder / "film.mkv");

    EXPECT_EQ(output_of(R"js(
        await install("one");
        await inside("one", `plugin.fetch("${server}/login")`);
        mpv.init([["ao", "null"], ["pause", true]], []);
        for (const name of ["0", "1", "2", "film"]) {
            const id = "one", url = `${server}/${name}`;
    )js" + film_options() +
                        R"js(
            await play(url);
            mpv.previewFrame(1, url, url, 0.4, 320, true, 200);
            const { value, error } = await once(mpv, "preview");
            console.log(value ?? error.split(":")[0]);
        }
    )js"),
              "the preview core could not open the file\nthe preview core could not open the file\n"
              "the preview core could not open the file\n0.4\n");
    EXPECT_FALSE(net::block_on(net::with_timeout(50ms, home.accept())));
    auto requests = server.requests();
    std::erase_if(requests, [](const std::string& request) { return request.starts_with("GET /login"); });
    EXPECT_THAT(requests, testing::Each(HasSubstr("all=secret")));
}

TEST_F(RunningPlugins, BesideAProxyInTheEnvironmentTorrentsGoPastItAndFilmsThroughTheGate) {
    RUN_IN_OWN_NETWORK();
    StandInService proxy;
    StandInService home;
    make_film(player.folder / "film.mkv", "2");
    player.write("a.srt", "1\n00:00:00,000 --> 00:00:01,000\nHello\n");
    const Swarm swarm(files_of(player.folder, {"film.mkv", "a.srt"}));
    const std::string like_a_torrent = "/t/" + swarm.hash + "/0";
    server.serve_file("/film", player.folder / "film.mkv");
    server.answer("/away", http_redirect(home.url("/")));
    server.answer(like_a_torrent, http_redirect(home.url("/")));
    for (const char* name : {"http_proxy", "all_proxy"}) player.environment.push_back({name, proxy.url()});

    EXPECT_EQ(output_of(fmt::format("const link = '{}', hash = '{}';", swarm.link, swarm.hash) + R"js(
        const torrents = native("torrents");
        torrents.torrentAdd(1, link, torrentPrefs);
        const [film, subtitles] = (await once(torrents, "done")).value.files;
        torrents.torrentKeep([hash], hash, 0);
        torrents.torrentProbe(2, film.url);
        console.log((await once(torrents, "done")).ok);
        mpv.init([["ao", "null"], ["ytdl", false], ["pause", true]], []);
        console.log(await play(`${here}/film.mkv`));
        mpv.command("sub-add", [subtitles.url]);
        console.log(await play(film.url), await play("http://films.test/link"));

        await install("one");
        await play(film.url);
        mpv.setProperty("http-proxy", await plugins.filmProxy("one"));
        for (const path of ["away", `t/${hash}/0`, "film"]) console.log(await play(`${server}/${path}`));
        console.log(await play(film.url));
    )js"),
              "true\ntrue\ntrue false\nfalse\nfalse\ntrue\nfalse\n");
    EXPECT_THAT(proxy.requests(), testing::ElementsAre(HasSubstr("GET http://films.test")));
    EXPECT_THAT(home.requests(), testing::IsEmpty());
}

TEST_F(RunningPlugins, TheIntroOfAPluginsFilmIsFound) {
    server.serve_file("/1", Episode(1, 910).play(7, 30, 60).write(player.folder / "1.wav"));
    server.serve_file("/2", Episode(2, 910).play(7, 100, 60).write(player.folder / "2.wav"));
    EXPECT_EQ(output_of(R"js(
        await install("one");
        const film = (name) => ({ plugin: "one", reference: `plugin://one/${name}`, address: `${server}/${name}` });
        async function find(kind, others) {
            try {
                plugins.skipFind(1, kind, film(1), others);
            } catch (error) {
                return `at once: ${error.message}`;
            }
            const { value, error } = await once(plugins, "done");
            return error ?? (value && [value.start, value.end].map((time) => Math.round(time / 10) * 10));
        }
        console.log(await find("Intro", []));
        console.log(await find("intro", [{ ...film(2), reference: "plugin://one-more/2" }]));
        console.log(await find("intro", [film(2)]));
        console.log(await find("intro", [film("missing"), film(2)]));
        console.log(await find("credits", [film("missing")]));
    )js"),
              R"(at once: no search called Intro
at once: a film is kept under its own plugin's reference
[30,90]
the server answered 404
null
)");
}

}  // namespace
}  // namespace qv::test
