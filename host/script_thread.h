// The interface at work: its script on a thread of its own, and everything that comes to it, in order.
//
// Events, the answers of by-promise commands and the end all reach the script through one queue, so a promise
// is settled behind the events that its command sent.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "host/event_sink.h"
#include "host/module.h"
#include "host/module_table.h"
#include "platform/clock.h"

namespace qv::host {

class ScriptEngine;

// Everything but `start` may be called from any thread and returns at once, unless it says otherwise.
class ScriptThread final : public EventSink, public std::enable_shared_from_this<ScriptThread> {
public:
    using MaskPrinted = std::function<void(std::string& text, bool is_error)>;

    // Makes the engine ready; nothing of the interface runs yet. `modules` must hold the host's own modules
    // "ui" and "storage" as well as the program's. `ended` is called once, on the script's thread, when all
    // is over: with an error when the interface did not start.
    static Result<std::shared_ptr<ScriptThread>> start(
        std::vector<Module> modules, std::function<void(Result<>)> ended,
        MaskPrinted mask_printed = [](std::string&, bool) {});

    // Runs the interface's text. `file` is what error messages call it.
    void run(std::string text, std::string file);

    void emit(std::string_view module, std::string_view event, Json payload) override;

    // Calls `work` on the script's thread behind everything that is queued now. Never, when the script ends
    // before.
    void run_behind(std::move_only_function<void()> work);

    // On the script's thread alone: calls `work` when the present turn is over, also when it is the last.
    void after_turn(std::move_only_function<void()> work) { after_turn_.push_back(std::move(work)); }

    // A stop is requested as soon as the script is to end.
    std::stop_token closing_token() override { return stop_.get_token(); }

    // Ends the script behind everything that is queued now. The last it hears is the event "close" of "ui".
    void close();

    // Waits until the script's thread and all by-promise commands have ended. False when the deadline comes
    // first: what still runs is left behind then, and keeps alive what it uses.
    bool wait(platform::Deadline deadline);

private:
    using Task = std::move_only_function<void(ScriptEngine&)>;
    using Timer = std::pair<platform::Clock::time_point, std::uint64_t>;
    // The work of a by-promise command's call.
    struct Body {
        const ModuleTable::Entry* command;
        Command::Job work;
        std::uint64_t call;
    };
    // The bodies of one command. Those that find no thread wait here, in their order.
    struct Lane {
        int threads = 0;
        std::deque<Body> waiting;
    };

    ScriptThread() = default;
    Module own_module(MaskPrinted mask_printed);
    void push(Task task);
    void work();
    void end_turn();
    void fire_due_timers(ScriptEngine& engine);
    void start_body(Body body);
    void work_on_bodies(Lane* lane);
    // When the lane has none left, the thread goes over to another one, or ends.
    std::optional<Body> next_body(Lane*& lane);

    std::shared_ptr<const ModuleTable> modules_;
    std::stop_source stop_;

    // The script's thread alone uses these.
    std::set<Timer> timers_;
    std::vector<std::move_only_function<void()>> after_turn_;
    std::size_t timer_event_ = 0;
    bool closing_ = false;
    Result<> outcome_;

    std::mutex mutex_;  // guards what follows
    std::condition_variable changed_;
    std::vector<Task> queue_;
    bool open_ = true;      // the queue takes tasks
    int running_ = 0;       // the script's thread and the bodies, also those that wait
    int body_threads_ = 0;  // of all lanes
    std::map<const ModuleTable::Entry*, Lane> lanes_;
};

}  // namespace qv::host
