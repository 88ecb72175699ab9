// Native modules as an interface meets them: from a script, through the real script engine, without a window.
//
//     TestInterface interface(*std::move(commands).modules());
//     EXPECT_EQ(interface.run("return native('mpv').isGuest()"), "false");
#pragma once

#include <chrono>
#include <deque>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "host/event_sink.h"
#include "host/script_engine.h"
#include "host/script_thread.h"

namespace qv::test {

class TestInterface {
public:
    explicit TestInterface(std::vector<host::Module> modules) {
        for (const host::Module& module : modules) {
            if (module.name() == "pluginapi") for_plugins_.push_back(module);
        }
        host::Module ui("ui");
        ui.event("close");
        host::Module test("test");
        test.event("run");
        test.at_once("answer", {"value"}, [this](Json value) { answer_.set_value(write_json(value)); });
        modules.push_back(std::move(ui));
        modules.emplace_back("storage");
        modules.push_back(std::move(test));

        auto started = host::ScriptThread::start(std::move(modules), [](Result<>) {});
        if (!started) throw std::runtime_error(started.error().message());
        thread_ = *started;
        host::set_event_sink(thread_);
        thread_->run(R"(
            const test = native("test");
            const text = (error) => "Error: " + error.message;
            test.on("run", (body) => {
                new Function(`return (async () => {${body}\n})()`)().catch(text).then(test.answer);
            });
        )",
                     "interface.js");
    }

    ~TestInterface() {
        host::set_event_sink(nullptr);
        thread_->close();
        thread_->wait(std::chrono::seconds(10));
    }

    // Runs a text as the body of an async function. Returns its value as JSON text; an error that it does
    // not catch is the text "Error: …".
    std::string run(const std::string& body) {
        answer_ = {};
        auto answer = answer_.get_future();
        thread_->emit("test", "run", body);
        if (answer.wait_for(std::chrono::seconds(10)) != std::future_status::ready) return "no answer";
        return answer.get();
    }

    // Runs a text as a plugin on the calling thread, without a process, until all its calls are answered.
    void run_plugin(const std::string& text, const std::string& name) const {
        std::deque<std::pair<std::uint64_t, host::Command::Job>> calls;
        const auto keep = [&](const auto&, host::Command::Job work, std::uint64_t call) {
            calls.emplace_back(call, std::move(work));
        };
        host::ScriptEngine engine(host::ModuleTable::make(for_plugins_).value(), keep, {name});
        if (const auto ran = engine.run(text, name); !ran) throw std::runtime_error(ran.error().message());
        for (; !calls.empty(); calls.pop_front()) engine.settle(calls.front().first, calls.front().second());
    }

private:
    std::vector<host::Module> for_plugins_;
    std::promise<std::string> answer_;
    std::shared_ptr<host::ScriptThread> thread_;
};

}  // namespace qv::test
