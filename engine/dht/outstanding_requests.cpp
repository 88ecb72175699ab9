#include "engine/dht/outstanding_requests.h"

#include "engine/dht/dht_error.h"

namespace qv::dht {

OutstandingRequests::Waiter::Waiter(OutstandingRequests& requests, const Key& key)
    : requests_(requests), key_(key) {
    requests_.entries_.with([&](Entries& entries) {
        entries.erase(key_);
        entries.emplace(key_, Entry{this, std::move(slot_.sender)});
    });
}

OutstandingRequests::Waiter::~Waiter() {
    requests_.entries_.with([&](Entries& entries) {
        const auto entry = entries.find(key_);
        if (entry != entries.end() && entry->second.owner == this) entries.erase(entry);
    });
}

net::Task<Result<Answer>> OutstandingRequests::Waiter::outcome() {
    auto received = co_await slot_.receiver.receive();
    if (!received) co_return fail(errors::dht_dead());
    co_return *std::move(received);
}

bool OutstandingRequests::complete(const Key& key, Result<Answer> outcome) {
    auto entry = entries_.with([&](Entries& entries) { return entries.extract(key); });
    return entry && entry.mapped().slot.send(std::move(outcome));
}

}  // namespace qv::dht
