// What tasks share with each other and with plain threads:
//
//     Mutex       one at a time, also across waits        auto held = co_await mutex.lock();
//     Semaphore   at most so many at a time               auto permit = co_await slots.acquire();
//     Notify      "look again, something has changed"     changed.notify_all();
//
// Whoever is destroyed while waiting here leaves no trace: its turn or its permit goes to the next.
// Everything that does not need a co_await may be called from any thread and never waits. What hands values
// over stands in queue.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "net/task.h"
#include "net/waiter.h"

namespace qv::net {

// --- Semaphore and Mutex --------------------------------------------------------------------------

// A counting semaphore. Copies share the same permits.
class Semaphore {
    struct State;

public:
    // Released when destroyed. It may be moved into another task and may outlive the semaphore.
    class Permit {
    public:
        Permit(Permit&&) = default;
        Permit& operator=(Permit&& other) noexcept {
            std::swap(state_, other.state_);
            return *this;
        }
        ~Permit();

    private:
        friend class Semaphore;
        explicit Permit(std::shared_ptr<State> state) : state_(std::move(state)) {}
        std::shared_ptr<State> state_;
    };

    class Acquire {
    public:
        Acquire(Acquire&&) = default;
        ~Acquire();
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine);
        Permit await_resume() { return Permit(std::move(state_)); }

    private:
        friend class Semaphore;
        explicit Acquire(std::shared_ptr<State> state) : state_(std::move(state)) {}
        std::shared_ptr<State> state_;
        Waiter waiter_;
    };

    explicit Semaphore(std::size_t permits);

    // Waits for a permit. Fair: first come, first served.
    Acquire acquire() { return Acquire(state_); }
    // Nothing when all are taken.
    std::optional<Permit> try_acquire();

private:
    std::shared_ptr<State> state_;
};

// A lock that may be held across a co_await, unlike std::mutex. Granted in the order of asking.
class Mutex {
public:
    using Guard = Semaphore::Permit;
    Semaphore::Acquire lock() { return one_.acquire(); }
    std::optional<Guard> try_lock() { return one_.try_acquire(); }

private:
    Semaphore one_{1};
};

// --- Notify ---------------------------------------------------------------------------------------

// Wakes tasks so that they look at some state again. Ask for the wait first and look at the state then, so
// that no change falls between the two:
//
//     for (;;) {
//         auto changed = notify.wait();
//         if (ready()) break;
//         co_await changed;
//     }
//
// Copies share the same waits. It may be destroyed while tasks wait: they are then never woken.
class Notify {
    struct State;

public:
    Notify();

    class Wait {
    public:
        Wait(Wait&&) = default;
        ~Wait();
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine);
        void await_resume() const noexcept {}

    private:
        friend class Notify;
        struct Entry : Waiter {
            bool alone = false;  // woken by notify_one
        };
        explicit Wait(std::shared_ptr<State> state);
        std::shared_ptr<State> state_;
        std::uint64_t generation_;
        Entry entry_;
    };

    // Wakes every wait that has been asked for until now. Later ones know nothing of it.
    void notify_all();
    // Wakes the one that waits longest. When nobody does, the next to wait goes on at once; several such
    // calls count as one.
    void notify_one();

    Wait wait() { return Wait(state_); }

private:
    std::shared_ptr<State> state_;
};

}  // namespace qv::net
