// The shared heart of a node: what it knows, the queries it sends and the answers it gives. It has no socket:
// messages leave through a queue and come in through handle_incoming_message (see worker.h). Any thread.
#pragma once

#include <atomic>
#include <utility>

#include "engine/dht/dht_state.h"
#include "engine/dht/outstanding_requests.h"
#include "net/cancel.h"
#include "net/queue.h"
#include "net/rate_limit.h"
#include "net/sync.h"
#include "platform/locked.h"

namespace qv::dht {

struct Outgoing {
    Message message;
    Endpoint to;
    std::optional<std::uint16_t> awaited_as;  // the transaction id, when somebody waits for the answer
    std::optional<net::Semaphore::Permit> answer_slot;  // held by an answer until it has left
};

class DhtNode {
public:
    static constexpr std::chrono::seconds response_timeout{10};
    // The rate is paced in tenths of a second, each of which must allow a query.
    static constexpr std::uint32_t refills_per_second = 10;

    struct Settings {
        Endpoint listen_address;
        std::uint32_t queries_per_second = 250;  // at least refills_per_second
        net::CancelToken cancel;
    };

    DhtNode(DhtState state, Settings settings, net::Sender<Outgoing> outgoing);

    const Id160& id() const { return id_; }
    const Settings& settings() const { return settings_; }

    // Waits for its turn under the rate limit, sends the query once and waits for the answer. The node must
    // outlive the task.
    net::Task<Result<Answer>> request(Query query, Endpoint to);
    // The same to a contact of a routing table, which keeps a record of the outcome.
    net::Task<Result<Answer>> request_and_mark(Query query, Contact to);
    // At once, outside the rate limit.
    Result<> send_without_waiting(Query query, const Endpoint& to);

    // Answers a query, or hands an answer to the request that waits for it. Queries that come faster than the
    // answers leave are dropped.
    Result<> handle_incoming_message(Message message, const Endpoint& from);
    // Fails the request that waits for this message's answer.
    void report_send_failure(const Outgoing& outgoing, const Error& error);

    // Runs `work` under the lock of the state: it must not wait.
    template <class Work>
    auto with_table(Family family, Work work) {
        return state_.with([&](DhtState& state) { return work(state.table(family)); });
    }
    DhtState snapshot() const { return state_.get(); }

private:
    Result<> send_query(Query query, const OutstandingRequests::Key& key, bool awaited);
    Result<> send(Outgoing outgoing);
    Result<> deliver_answer(Answer answer, std::string_view transaction_id, const Endpoint& from);

    const Id160 id_;
    const Settings settings_;
    const net::Sender<Outgoing> outgoing_;
    const net::TokenBucket rate_limiter_;
    net::Semaphore answer_slots_;
    std::atomic<std::uint16_t> next_transaction_id_ = 0;
    OutstandingRequests outstanding_;
    platform::Locked<DhtState> state_;
};

}  // namespace qv::dht
