// Loads toward one kind of receiver take turns, and a newer one supersedes all older ones, once it asks for
// its turn: one that fails before that, as its file is gone, leaves them as they are.
//
//     const LoadTicket ticket = loads.take_ticket();             // in the call, before any wait
//     QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());
//     …
//     QV_CO_TRY(ticket.check());                                 // again after every wait
//
// Any thread. A ticket may outlive its queue.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/result.h"
#include "net/sync.h"
#include "net/task.h"

namespace qv::cast {

class LoadTicket {
public:
    // Fails with "superseded".
    Result<> check() const;
    // Supersedes the older loads, waits until they are done, then checks. The turn lasts as long as the
    // guard.
    net::Task<Result<net::Mutex::Guard>> wait_for_turn() const;
    void supersede_older() const;

    // They count up in the order of the calls.
    std::uint64_t number() const { return number_; }

private:
    friend class LoadQueue;
    struct Shared {
        std::atomic<std::uint64_t> last_number = 0;
        std::atomic<std::uint64_t> load_generation = 0;  // the newest that has superseded others
        net::Mutex load_lock;
    };
    explicit LoadTicket(std::shared_ptr<Shared> queue)
        : queue_(std::move(queue)), number_(++queue_->last_number) {}

    std::shared_ptr<Shared> queue_;
    std::uint64_t number_;
};

class LoadQueue {
public:
    LoadTicket take_ticket() { return LoadTicket(shared_); }
    void supersede_all() { take_ticket().supersede_older(); }

private:
    std::shared_ptr<LoadTicket::Shared> shared_ = std::make_shared<LoadTicket::Shared>();
};

}  // namespace qv::cast
