#include "host/script_thread.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <iterator>

#include "host/script_engine.h"
#include "platform/log.h"
#include "platform/thread_pool.h"
#include "platform/threads.h"

namespace qv::host {
namespace {

using platform::Clock;

// Some bodies block for minutes, so there is a thread for each, up to a number that leaves the script its
// share of the processors. One command may take them all, such as posters for a whole library; every other
// then still gets a few.
constexpr int max_threads = 64;
constexpr int assured_threads_of_a_command = 4;

platform::ThreadPool& body_threads() {
    static auto& threads = *new platform::ThreadPool("qv-bodies");
    return threads;
}

void print(std::string text) {
    text += '\n';
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
}

}  // namespace

Result<std::shared_ptr<ScriptThread>> ScriptThread::start(std::vector<Module> modules,
                                                          std::function<void(Result<>)> ended,
                                                          MaskPrinted mask_printed) {
    QV_TRY(ScriptEngine::check_system());
    ScriptEngine::make_do_with_one_thread();
    std::shared_ptr<ScriptThread> thread(new ScriptThread);
    modules.push_back(thread->own_module(std::move(mask_printed)));
    QV_TRY(thread->modules_, ModuleTable::make(std::move(modules)));
    thread->timer_event_ = thread->modules_->event("script", "timer").value();
    thread->running_ = 1;
    QV_TRY(platform::start_detached_thread("qv-script", [thread, ended = std::move(ended)] {
        thread->work();
        ended(thread->outcome_);
        const std::scoped_lock lock(thread->mutex_);
        --thread->running_;
        thread->changed_.notify_all();
    }));
    return thread;
}

// The console and time, as the prelude needs them.
Module ScriptThread::own_module(MaskPrinted mask_printed) {
    Module module("script");
    module.at_once("print", {"text"}, [mask_printed](std::string text) {
        mask_printed(text, false);
        print(std::move(text));
    });
    module.at_once("printError", {"text"}, [mask_printed](std::string text) {
        mask_printed(text, true);
        platform::log_line("{}", text);
    });
    module.at_once("now", {}, [start = Clock::now()] {
        return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    });
    module.at_once("startTimer", {"id", "delay"}, [this](std::uint64_t id, double delay) {
        const double max_delay = 1e12;  // 30 years; more would overflow the clock
        const std::chrono::duration<double, std::milli> span(std::clamp(delay, 0.0, max_delay));
        timers_.emplace(Clock::now() + std::chrono::ceil<Clock::duration>(span), id);
    });
    module.at_once("stopTimer", {"id"}, [this](std::uint64_t id) {
        std::erase_if(timers_, [id](const Timer& timer) { return timer.second == id; });
    });
    module.event("timer");
    return module;
}

void ScriptThread::push(Task task) {
    const std::scoped_lock lock(mutex_);
    if (!open_) return;
    queue_.push_back(std::move(task));
    if (queue_.size() == 1) changed_.notify_all();
}

void ScriptThread::work() {
    ScriptEngine engine(modules_,
                        [this](const ModuleTable::Entry& command, Command::Job work, std::uint64_t call) {
                            start_body({&command, std::move(work), call});
                        });
    while (!closing_) {
        std::vector<Task> tasks;
        {
            std::unique_lock lock(mutex_);
            const auto arrived = [this] { return !queue_.empty(); };
            if (timers_.empty()) {
                changed_.wait(lock, arrived);
            } else {
                changed_.wait_until(lock, timers_.begin()->first, arrived);
            }
            tasks.swap(queue_);
        }
        for (Task& task : tasks) {
            task(engine);
            end_turn();
            if (closing_) break;
            fire_due_timers(engine);  // a flood of events must not hold them up
        }
        fire_due_timers(engine);
    }
    std::vector<Task> dropped;
    const std::scoped_lock lock(mutex_);
    open_ = false;
    dropped.swap(queue_);
}

void ScriptThread::end_turn() {
    for (auto& work : std::exchange(after_turn_, {})) work();
}

void ScriptThread::fire_due_timers(ScriptEngine& engine) {
    if (timers_.empty()) return;
    // Timers that start now wait for the next turn, so that a chain of them leaves time for events.
    const Clock::time_point now = Clock::now();
    while (!closing_ && !timers_.empty() && timers_.begin()->first <= now) {
        const std::uint64_t id = timers_.begin()->second;
        timers_.erase(timers_.begin());
        engine.deliver(timer_event_, id);
        end_turn();
    }
}

void ScriptThread::run(std::string text, std::string file) {
    push([this, text = std::move(text), file = std::move(file)](ScriptEngine& engine) {
        outcome_ = engine.run(text, file);
        if (!outcome_) closing_ = true;
    });
}

void ScriptThread::emit(std::string_view module, std::string_view event, Json payload) {
    const auto number = modules_->event(module, event);
    if (!number) return;
    push([number = *number, payload = std::move(payload)](ScriptEngine& engine) mutable {
        engine.deliver(number, std::move(payload));
    });
}

void ScriptThread::run_behind(std::move_only_function<void()> work) {
    push([work = std::move(work)](ScriptEngine&) mutable { work(); });
}

void ScriptThread::close() {
    push([this](ScriptEngine& engine) {
        if (const auto event = modules_->event("ui", "close")) engine.deliver(*event, nullptr);
        closing_ = true;
    });
    stop_.request_stop();  // behind the end, so that the script does not hear of what this cuts short
}

void ScriptThread::start_body(Body body) {
    Lane* lane = nullptr;
    {
        const std::scoped_lock lock(mutex_);
        ++running_;
        lane = &lanes_[body.command];
        lane->waiting.push_back(std::move(body));
        if (body_threads_ >= max_threads && lane->threads >= assured_threads_of_a_command) return;
        ++body_threads_;
        ++lane->threads;
    }
    auto started = body_threads().run([self = shared_from_this(), lane] { self->work_on_bodies(lane); });
    if (started) return;
    std::vector<Body> failed;
    {
        const std::scoped_lock lock(mutex_);
        --body_threads_;
        if (--lane->threads > 0) return;  // the others will come to it
        std::ranges::move(lane->waiting, std::back_inserter(failed));
        lane->waiting.clear();
        running_ -= static_cast<int>(failed.size());
    }
    for (const Body& each : failed) {
        push([call = each.call, error = started.error()](ScriptEngine& engine) {
            engine.settle(call, fail(error));
        });
    }
}

void ScriptThread::work_on_bodies(Lane* lane) {
    while (auto body = next_body(lane)) {
        Result<Json> answer = run_command(*body->command, body->work);
        body->work = nullptr;  // what it holds goes here, not on the script's thread
        push([call = body->call, answer = std::move(answer)](ScriptEngine& engine) mutable {
            engine.settle(call, std::move(answer));
        });
        const std::scoped_lock lock(mutex_);
        --running_;
        changed_.notify_all();
    }
}

std::optional<ScriptThread::Body> ScriptThread::next_body(Lane*& lane) {
    const std::scoped_lock lock(mutex_);
    if (lane->waiting.empty()) {
        --lane->threads;
        const auto other =
            std::ranges::find_if(lanes_, [](auto& each) { return !each.second.waiting.empty(); });
        if (other == lanes_.end() || body_threads_ > max_threads) {
            --body_threads_;
            return std::nullopt;
        }
        lane = &other->second;
        ++lane->threads;
    }
    Body body = std::move(lane->waiting.front());
    lane->waiting.pop_front();
    return body;
}

bool ScriptThread::wait(platform::Deadline deadline) {
    std::unique_lock lock(mutex_);
    return changed_.wait_until(lock, deadline.at(), [this] { return running_ == 0; });
}

}  // namespace qv::host
