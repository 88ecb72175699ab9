#include "net/readiness.h"

#include <sys/epoll.h>

#include <array>
#include <atomic>
#include <cstdlib>

#include "net/runtime_core.h"
#include "platform/log.h"

namespace qv::net {

namespace {

// What is known of one descriptor. Descriptor numbers are small and used again and again, so there is one
// record for each number, made when first needed and kept for good. An event that comes late, for an
// earlier owner of the number, finds a sound record and costs the new owner one attempt.
struct Source {
    std::mutex mutex;
    bool watched = false;
    std::array<std::atomic<std::uint32_t>, 2> events{};  // how often each direction has become ready
    std::array<WaiterList, 2> waiting;
};

constexpr std::size_t block_size = 256;
using Block = std::array<Source, block_size>;
constinit std::array<std::atomic<Block*>, 8192> blocks{};

Source& source_of(int descriptor) {
    const auto number = static_cast<std::size_t>(descriptor);
    if (number >= blocks.size() * block_size) {
        platform::log_error("net", "descriptor {} is out of range", descriptor);
        std::abort();
    }
    std::atomic<Block*>& slot = blocks[number / block_size];
    Block* block = slot.load(std::memory_order_acquire);
    if (block == nullptr) {
        auto* made = new Block;
        if (slot.compare_exchange_strong(block, made, std::memory_order_acq_rel)) {
            block = made;
        } else {
            delete made;
        }
    }
    return (*block)[number % block_size];
}

}  // namespace

void expect_events(int descriptor) {
    Source& source = source_of(descriptor);
    std::lock_guard lock(source.mutex);
    source.watched = false;
}

Readiness::Readiness(int descriptor, Direction direction)
    : descriptor_(descriptor),
      direction_(direction),
      events_(source_of(descriptor).events[static_cast<std::size_t>(direction)]) {}

bool Readiness::Changed::await_suspend(std::coroutine_handle<> coroutine) {
    const auto direction = static_cast<std::size_t>(before_.direction_);
    Source& source = source_of(before_.descriptor_);
    std::lock_guard lock(source.mutex);
    if (!source.watched) {
        source.watched = true;
        // What is ready already is reported at once.
        detail::current_runtime().watch(before_.descriptor_, EPOLLIN | EPOLLOUT | EPOLLRDHUP);
    }
    if (source.events[direction] != before_.events_) return waiter_.yield_if_out_of_budget(coroutine);
    waiter_.wait(coroutine, source.waiting[direction], source.mutex);
    return true;
}

void detail::deliver(int descriptor, std::uint32_t epoll_events) {
    Source& source = source_of(descriptor);
    std::lock_guard lock(source.mutex);
    const auto pass_on = [&](Readiness::Direction direction, std::uint32_t mask) {
        if ((epoll_events & (mask | EPOLLERR | EPOLLHUP)) == 0) return;
        ++source.events[static_cast<std::size_t>(direction)];
        source.waiting[static_cast<std::size_t>(direction)].wake_all();
    };
    pass_on(Readiness::Direction::reading, EPOLLIN | EPOLLRDHUP);
    pass_on(Readiness::Direction::writing, EPOLLOUT);
}

}  // namespace qv::net
