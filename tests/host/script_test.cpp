#include "host/script_thread.h"

#include <atomic>
#include <chrono>
#include <future>
#include <stdexcept>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Runs interface scripts without a window. They report through the module "test": `say` notes a value, `done`
// ends the wait.
class Script : public testing::Test {
protected:
    Script() {
        test.at_once("say", {"value"}, [this](Json value) { said.push_back(write_json(value)); });
        test.at_once("done", {}, [this] { done.set_value(); });
    }

    // What the script said until it called `done`, each value as JSON text.
    std::vector<std::string> run(const std::string& text) {
        start(text);
        EXPECT_EQ(done.get_future().wait_for(10s), std::future_status::ready) << "the script never was done";
        return said;
    }

    void start(const std::string& text) {
        Module ui("ui");
        ui.event("close");
        Module storage("storage");
        std::vector<Module> modules = std::move(others);
        modules.push_back(std::move(ui));
        modules.push_back(std::move(storage));
        modules.push_back(std::move(test));
        auto started =
            ScriptThread::start(std::move(modules), [this](Result<> end) { ended.set_value(end); });
        ASSERT_TRUE(started) << started.error().message();
        thread = *started;
        set_event_sink(thread);
        thread->run("const test = native('test'); " + text, "interface.js");
    }

    ~Script() override {
        set_event_sink(nullptr);
        if (thread) {
            thread->close();
            EXPECT_TRUE(thread->wait(10s));
        }
    }

    Module test{"test"};
    std::vector<Module> others;
    std::vector<std::string> said;  // written by the script's thread, read after `done`
    std::promise<void> done;
    std::promise<Result<>> ended;
    std::shared_ptr<ScriptThread> thread;
};

TEST_F(Script, ValuesCrossBothWaysUnchanged) {
    test.at_once("same", {"value"}, [](Json value) { return value; });
    test.at_once("kind", {"value"}, [](Json value) -> std::string {
        return value.is_integer() ? "integer"
               : value.is_real()  ? "real"
               : value.is_bytes() ? "bytes"
                                  : "other";
    });
    test.at_once("picture", {}, [] {
        return JsonObject{{"width", 2}, {"rows", JsonArray{Bytes{1, 2}, Bytes{}}}, {"__proto__", Bytes{7}}};
    });
    EXPECT_THAT(
        run(R"(
        const same = (value) => test.say(test.same(value));
        same({ z: 1, a: [1.5, -2, 1e3, null, undefined, true], "__proto__x": "é\u0000\u{1F600}" });
        same("half \ud83d, \u0000 and whole \u{1F600}");
        same({ half: "\ud83d", slashes: "\\ud83d" });
        same([NaN, Infinity]);
        same(new Date(0));
        test.say([3, -0, 2 ** 63, 0.5, NaN, 1e300, new Uint8Array(2)].map(test.kind).join());
        const part = test.same(new Uint8Array([1, 2, 3, 4]).subarray(1, 3));
        test.say([part instanceof Uint8Array, part.length, part[0], part[1]]);
        const { width, rows, ["__proto__"]: odd } = test.picture();
        test.say([width, rows[0] instanceof Uint8Array, rows[0][1], rows[1].length, odd[0]]);
        test.say(test.same(undefined) === null);
        test.done();
    )"),
        ElementsAre(R"({"z":1,"a":[1.5,-2,1000,null,null,true],"__proto__x":"é\u0000😀"})",
                    R"("half �, \u0000 and whole 😀")", R"({"half":"�","slashes":"\\ud83d"})", "[null,null]",
                    R"("1970-01-01T00:00:00.000Z")", R"("integer,integer,integer,real,real,real,bytes")",
                    "[true,2,2,3]", "[2,true,2,0,7]", "true"));
}

TEST_F(Script, BadCallsAnswerWithErrors) {
    int worked = 0;
    test.at_once("add", {"a", "b"}, [&](int a, int b) {
        ++worked;
        return a + b;
    });
    test.at_once("fails", {}, []() -> Result<int> { return fail("not connected"); });
    test.at_once("panics", {}, [] { throw std::runtime_error("out of cheese"); });
    test.by_promise("failsLater", {}, []() -> Result<> { return fail("no such file"); });
    test.by_promise("panicsLater", {}, [] { throw 5; });
    EXPECT_THAT(
        run(R"(
        const attempt = (work) => {
            try { test.say(work()); } catch (error) { test.say([error instanceof Error, error.message ?? error]); }
        };
        attempt(() => test.add(2, 3, "ignored"));
        attempt(() => test.add("2", {}));
        attempt(() => test.add(1));
        attempt(() => test.add(() => 1, 2));
        attempt(() => test.add(1, { get x() { throw "my own"; } }));
        attempt(() => test.fails());
        attempt(() => test.panics());
        attempt(() => native("tset"));
        attempt(() => test.on("surprise", () => {}));
        for (const work of [test.failsLater, test.panicsLater]) {
            const promise = work();
            test.say(promise instanceof Promise);
            await promise.catch((error) => test.say(error.message));
        }
        test.done();
    )"),
        ElementsAre("5", R"([true,"native:test.add: argument 1: invalid type: string \"2\", expected i32"])",
                    R"([true,"native:test.add: argument 2: invalid type: null, expected i32"])",
                    R"([true,"native:test.add: argument 1: invalid type: function, expected a value"])",
                    R"([false,"my own"])", R"([true,"not connected"])",
                    R"([true,"native:test.panics panicked: out of cheese"])",
                    R"([true,"there is no native module \"tset\""])",
                    R"([true,"native:test has no event \"surprise\""])", "true", R"("no such file")", "true",
                    R"("native:test.panicsLater panicked: a panic")"));
    EXPECT_EQ(worked, 1);
}

// Events keep the order in which they were sent, and a promise is settled behind those of its command.
TEST_F(Script, EventsAndAnswersKeepTheirOrder) {
    test.event("tick");
    test.by_promise("count", {"to"}, [](int to) {
        for (int number = 1; number <= to; ++number) emit_module_event("test", "tick", number);
        emit_module_event("test", "undeclared", 0);
        emit_module_event("tset", "tick", 0);
        return to;
    });
    EXPECT_THAT(run(R"(
        let last = 0;
        let inOrder = true;
        const off = test.on("tick", (number) => { inOrder &&= number === ++last; });
        test.on("tick", (number) => { if (number === 3) throw new Error("one listener fails, the others hear"); });
        const answer = await test.count(50000);
        test.say([inOrder, last, answer]);
        off();
        await test.count(10);
        test.say(last);
        test.done();
    )"),
                ElementsAre("[true,50000,50000]", "50000"));
}

// How many bodies run at a time.
class Crowd {
public:
    void count(const std::function<void()>& work) {
        const int now = ++running_;
        for (int before = peak_; before < now && !peak_.compare_exchange_weak(before, now);) {
        }
        work();
        --running_;
    }
    int peak() const { return peak_; }

private:
    std::atomic<int> running_ = 0;
    std::atomic<int> peak_ = 0;
};

// A body that blocks holds up neither the script nor other bodies. Thousands at once take turns.
TEST_F(Script, BodiesRunSideBySide) {
    Crowd crowd;
    test.by_promise("count", {}, [&] { crowd.count([] { std::this_thread::sleep_for(1ms); }); });
    std::promise<void> release;
    test.by_promise("wait", {}, [released = release.get_future().share()] { released.wait(); });
    test.by_promise("release", {}, [&] { release.set_value(); });
    EXPECT_THAT(run(R"(
        const waiting = Array.from({ length: 40 }, () => test.wait());
        await test.release();
        await Promise.all(waiting);
        await Promise.all(Array.from({ length: 2000 }, () => test.count()));
        test.say("all back");
        test.done();
    )"),
                ElementsAre(R"("all back")"));
    EXPECT_LE(crowd.peak(), 64);
}

// Hundreds of threads would take the processors from the script.
TEST_F(Script, CommandsCalledByTheHundredLeaveThreadsForOthersButAreFewTogether) {
    Crowd crowd;
    std::promise<void> release;
    const auto released = release.get_future().share();
    for (const char name : std::string_view("abcdefghij")) {
        test.by_promise({name}, {}, [&crowd, released] { crowd.count([&] { released.wait(); }); });
    }
    test.by_promise("release", {}, [&] { release.set_value(); });
    EXPECT_THAT(run(R"(
        const calls = Array.from({ length: 1000 }, (_, i) => test["abcdefghij"[Math.floor(i / 100)]]());
        await test.release();
        await Promise.all(calls);
        test.say("all back");
        test.done();
    )"),
                ElementsAre(R"("all back")"));
    EXPECT_LE(crowd.peak(), 100);
}

TEST_F(Script, TimersFireInTheirOrder) {
    EXPECT_THAT(
        run(R"(
        const before = performance.now();
        const stopped = setTimeout(() => test.say("never"), 1);
        setTimeout((...values) => test.say(values), 20, "late", 2);
        setTimeout(() => { test.say("early"); queueMicrotask(() => test.say("micro")); }, 5);
        clearTimeout(stopped);
        let ticks = 0;
        const ticking = setInterval(() => {
            if (++ticks < 3) return;
            clearInterval(ticking);
            setTimeout(() => {
                test.say([ticks, performance.now() - before >= 40]);
                test.done();
            }, 40);
        });
        queueMicrotask(() => test.say("first"));
        test.say("now");
    )"),
        ElementsAre(R"("now")", R"("first")", R"("early")", R"("micro")", R"(["late",2])", "[3,true]"));
}

TEST_F(Script, AnInterfaceThatCannotStartSaysWhere) {
    const std::pair<const char*, const char*> cases[] = {
        {"\n\nlet a = 1 +;", "interface.js:3: SyntaxError: "},
        {"\nfunction f() {\n  nothing.there;\n}\nf();", "interface.js:3: ReferenceError: "},
        {"\ntest.say(\n\n1);\ntest.panics();", "interface.js:5: TypeError: "},
        {"throw 'a text'", "a text"},
    };
    for (const auto& [text, error] : cases) {
        test = Module("test");
        test.at_once("say", {"value"}, [](int) {});
        ended = {};
        start(text);
        const Result<> end = ended.get_future().get();
        ASSERT_FALSE(end) << text;
        EXPECT_THAT(end.error().message(), testing::StartsWith(error));
        EXPECT_TRUE(thread->wait(10s));
    }
}

// At the end the script hears "close" behind everything that was sent before; what hangs is left behind.
TEST_F(Script, EndsInOrderOrIsLeftBehind) {
    test.event("tick");
    run(R"(
        test.on("tick", (number) => test.say(number));
        ui.on("close", () => { test.say("closing"); setTimeout(() => test.say("too late"), 0); });
        test.done();
    )");
    emit_module_event("test", "tick", 1);
    thread->close();
    emit_module_event("test", "tick", 2);
    EXPECT_TRUE(ended.get_future().get());
    EXPECT_THAT(said, ElementsAre("1", R"("closing")"));

    std::promise<void> release;
    test = Module("test");
    test.at_once("hang", {}, [released = release.get_future().share()] { released.wait(); });
    ended = {};
    start("test.hang()");
    thread->close();
    EXPECT_FALSE(thread->wait(20ms));
    release.set_value();
}

}  // namespace
}  // namespace qv::host
