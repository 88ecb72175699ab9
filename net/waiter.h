// How a coroutine waits for something that another thread or task will bring about. Only those who write a
// new kind of waiting need this; sync.h and queue.h have the usual ones.
//
// The rule: whoever wakes holds the lock that guards the list, and a Waiter that is destroyed takes itself
// off under the same lock. So a wake-up never meets a coroutine that is gone.
//
//     class Opened {                                                    // co_await door.opened();
//         bool await_ready() { return false; }
//         bool await_suspend(std::coroutine_handle<> coroutine) {
//             std::lock_guard lock(door_.mutex);
//             if (door_.open) return waiter_.yield_if_out_of_budget(coroutine);
//             waiter_.wait(coroutine, door_.waiting, door_.mutex);
//             return true;
//         }
//         void await_resume() {}
//         …
//         Waiter waiter_;
//     };
//     void Door::open_up() { std::lock_guard lock(mutex); open = true; waiting.wake_all(); }
#pragma once

#include <coroutine>
#include <cstdint>
#include <mutex>

#include "net/task.h"

namespace qv::net {

class WaiterList;

class Waiter {
public:
    Waiter() = default;
    Waiter(Waiter&&) noexcept {}  // only what does not wait yet may be moved
    Waiter& operator=(Waiter&&) = delete;
    ~Waiter() { withdraw(); }

    // For await_suspend: joins the end of the list. The caller holds `guard`, which guards the list.
    void wait(std::coroutine_handle<> coroutine, WaiterList& list, std::mutex& guard);

    // For await_suspend, and its result, when there is nothing to wait for. Spends budget; when none is left,
    // the waiter counts as woken at once, so that other tasks run first and an abort takes effect.
    bool yield_if_out_of_budget(std::coroutine_handle<> coroutine) {
        if (detail::spend_budget()) return false;
        yield(coroutine);
        return true;
    }
    // For await_suspend: counts as woken at once, behind the tasks that are ready.
    void yield(std::coroutine_handle<> coroutine);

    // Ends the waiting for good. True when the waiter had been woken but never went on: whatever that
    // wake-up handed over is the caller's to pass on.
    bool withdraw() noexcept { return waiting_ && leave(); }

    bool is_waiting() const { return waiting_; }

private:
    friend class WaiterList;
    friend class detail::Runtime;

    bool leave() noexcept;

    std::coroutine_handle<> coroutine_;
    detail::Root* root_ = nullptr;
    std::mutex* guard_ = nullptr;  // none for timers and yields: the runtime's own lock
    WaiterList* list_ = nullptr;   // where it stands: with others like it, then among its root's woken ones
    Waiter* previous_ = nullptr;
    Waiter* next_ = nullptr;
    bool waiting_ = false;  // from wait() until the coroutine goes on; only its own task reads or writes it
    bool woken_ = false;    // guarded by the guard
};

// An intrusive FIFO list of those who wait for one thing. Guarded by the lock of whoever owns it.
class WaiterList {
public:
    bool empty() const { return first_ == nullptr; }
    Waiter& first() const { return *first_; }
    // False when nobody waits.
    bool wake_first();
    void wake_all();

private:
    friend class Waiter;
    friend class detail::Runtime;
    void append(Waiter& waiter);
    void remove(Waiter& waiter);

    Waiter* first_ = nullptr;
    Waiter* last_ = nullptr;
};

}  // namespace qv::net
