// The queries that wait for an answer. One is known by its transaction id together with the exact address it
// went to, so nobody else can answer it. Any thread.
#pragma once

#include <cstdint>
#include <map>

#include "engine/dht/krpc.h"
#include "net/queue.h"
#include "platform/locked.h"

namespace qv::dht {

class OutstandingRequests {
public:
    struct Key {
        std::uint16_t transaction_id = 0;
        Endpoint address;
        auto operator<=>(const Key&) const = default;
    };

    // One query's entry, which goes when this does. The table must outlive it.
    class Waiter {
    public:
        // Takes the place of an older query with the same key, which then fails.
        Waiter(OutstandingRequests& requests, const Key& key);
        ~Waiter();
        Waiter(const Waiter&) = delete;
        Waiter& operator=(const Waiter&) = delete;

        net::Task<Result<Answer>> outcome();

    private:
        OutstandingRequests& requests_;
        Key key_;
        net::OneShot<Result<Answer>> slot_;
    };

    // Hands the outcome to the query's waiter. False when there is none.
    bool complete(const Key& key, Result<Answer> outcome);

private:
    struct Entry {
        const Waiter* owner = nullptr;
        net::OneShotSender<Result<Answer>> slot;
    };
    using Entries = std::map<Key, Entry>;

    platform::Locked<Entries> entries_;
};

}  // namespace qv::dht
