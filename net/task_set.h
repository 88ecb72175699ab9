// Any number of background tasks whose results are taken in the order in which they end.
//
//     TaskSet<Result<Reply>> queries;
//     for (const Endpoint& node : nodes) queries.add(ask(socket, node));
//     while (auto reply = co_await queries.next()) …        // may add further tasks
//
// The tasks are spawned: they run side by side with the set's owner, on any worker. Destroying the set aborts
// those that are left. They end a moment later, so they own or share all that they use.
//
// One task or thread at a time uses a set. Waiting for a result is cancel-safe: a lost race loses none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <map>
#include <optional>
#include <type_traits>
#include <utility>

#include "net/queue.h"
#include "net/runtime.h"

namespace qv::net {

template <class T = void>
class TaskSet {
public:
    using Value = detail::Filled<T>;  // std::monostate stands for void

    // Starts the task.
    void add(Task<T> task) {
        const std::uint64_t id = next_id_++;
        tasks_.emplace(id, spawn(run(id, std::move(task), finished_.sender)));
    }

    // Counts the tasks whose results have not been taken, ended or not.
    std::size_t size() const { return tasks_.size(); }
    bool empty() const { return tasks_.empty(); }

    // The next result, or nothing at once when the set is empty. An exception that left the task is rethrown.
    Task<std::optional<Value>> next() {
        if (!empty()) co_return co_await wait_next();
        if (!detail::spend_budget()) co_await yield_now();
        co_return std::nullopt;
    }

    // The same for one branch of a race: while the set is empty it keeps waiting.
    Task<Value> wait_next() {
        auto finished = co_await finished_.receiver.receive();
        co_return take(*std::move(finished));
    }

    // Nothing when no task has ended yet.
    std::optional<Value> try_next() {
        auto finished = finished_.receiver.try_receive();
        if (!finished) return std::nullopt;
        return take(*std::move(finished));
    }

private:
    struct Finished {
        std::uint64_t id = 0;
        std::optional<Value> value;
        std::exception_ptr exception;
    };

    static Task<> run(std::uint64_t id, Task<T> task, Sender<Finished> results) {
        Finished finished;
        finished.id = id;
        try {
            Task<T> running = std::move(task);  // destroyed before its result is seen
            if constexpr (std::is_void_v<T>) {
                co_await std::move(running);
                finished.value.emplace();
            } else {
                finished.value.emplace(co_await std::move(running));
            }
        } catch (...) {
            finished.exception = std::current_exception();
        }
        results.push(std::move(finished));
    }

    Value take(Finished finished) {
        tasks_.erase(finished.id);
        if (finished.exception) std::rethrow_exception(finished.exception);
        return *std::move(finished.value);
    }

    Queue<Finished> finished_;
    std::map<std::uint64_t, AbortOnDrop> tasks_;
    std::uint64_t next_id_ = 0;
};

}  // namespace qv::net
