// Waiting until a descriptor can be read or written: edge-triggered epoll, of which every socket class
// is made.
//
//     for (;;) {
//         const Readiness readiness = reading(socket);
//         const ssize_t count = ::recv(socket.get(), …);
//         if (count >= 0) co_return count;
//         if (errno != EAGAIN) co_return fail_system(errno);
//         co_await readiness.changed();                      // something has happened since; try again
//     }
//
// A wake-up is a hint that trying again may help, never a promise.
#pragma once

#include <coroutine>
#include <cstdint>

#include "net/waiter.h"

namespace qv::net {

// The state of one direction of a descriptor, remembered before an attempt.
class Readiness {
public:
    enum class Direction : std::uint8_t { reading, writing };
    Readiness(int descriptor, Direction direction);

    class Changed;
    Changed changed() const;

private:
    int descriptor_;
    Direction direction_;
    std::uint32_t events_;
};

class Readiness::Changed {
public:
    explicit Changed(const Readiness& before) : before_(before) {}
    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> coroutine);
    void await_resume() const noexcept {}

private:
    Readiness before_;
    Waiter waiter_;
};
inline Readiness::Changed Readiness::changed() const { return Changed(*this); }

inline Readiness reading(int descriptor) { return {descriptor, Readiness::Direction::reading}; }
inline Readiness writing(int descriptor) { return {descriptor, Readiness::Direction::writing}; }

// To be called once for each new descriptor, before anybody waits for it: its number may have had another
// owner before.
void expect_events(int descriptor);

namespace detail {
// For the runtime, to pass epoll's events on.
void deliver(int descriptor, std::uint32_t epoll_events);
}  // namespace detail

}  // namespace qv::net
