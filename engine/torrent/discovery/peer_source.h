// The addresses of a torrent's peers, from all the searches that look for them, in the order in which they
// are found. An address may come more than once. Strangers name them and whoever takes them remembers each,
// so beyond `max_addresses` different ones, new ones are passed over.
//
//     while (auto address = co_await source.next()) …
//
// Destroying the source stops its searches. One task at a time uses it.
#pragma once

#include <deque>
#include <optional>
#include <span>
#include <unordered_set>
#include <vector>

#include "base/address.h"
#include "net/queue.h"
#include "net/runtime.h"
#include "net/task.h"

namespace qv::engine {

class PeerSource {
public:
    static constexpr std::size_t max_addresses = 65536;

    // `searches` hold the senders of `found`.
    explicit PeerSource(net::Receiver<Endpoint> found, std::vector<net::AbortOnDrop> searches = {});

    // Nothing once every search has ended. A call that loses a race has taken no address.
    net::Task<std::optional<Endpoint>> next();

    // These addresses come before any that the searches find.
    void add_known(std::span<const Endpoint> addresses);

private:
    std::deque<Endpoint> known_;
    net::Receiver<Endpoint> found_;
    std::unordered_set<Endpoint> passed_on_;  // of those found
    std::vector<net::AbortOnDrop> searches_;
};

}  // namespace qv::engine
