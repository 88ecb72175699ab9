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
//             if (door_.open) return false;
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
    std::mutex* guard_ = nullptr;  // none for timers: the runtime's own lock
    WaiterList* list_ = nullptr;   // where it stands: with others like it, then among its root's woken ones
    Waiter* previous_ = nullptr;
    Waiter* next_ = nullptr;
    bool waiting_ = false;  // from wait() until the coroutine goes on; only its own task reads or writes it
    bool woken_ = false;    // guarded by the guard
};

// Those who wait for one thing, the longest first. Guarded by the lock of whoever owns it.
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
