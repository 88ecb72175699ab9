#include "engine/dht/dht_node.h"

#include "base/big_endian.h"
#include "engine/dht/dht_error.h"
#include "engine/dht/dht_log.h"
#include "engine/dht/responder.h"
#include "net/race.h"

namespace qv::dht {

namespace {

constexpr std::size_t max_waiting_answers = 256;

net::TokenBucket rate_limiter_for(std::uint32_t queries_per_second) {
    const std::uint32_t refill = queries_per_second / DhtNode::refills_per_second;
    const auto period = std::chrono::milliseconds(std::chrono::seconds(1)) / DhtNode::refills_per_second;
    return {queries_per_second, refill, period, /*initial=*/refill};
}

}  // namespace

DhtNode::DhtNode(DhtState state, Settings settings, net::Sender<Outgoing> outgoing)
    : id_(state.table_v4.id()),
      settings_(std::move(settings)),
      outgoing_(std::move(outgoing)),
      rate_limiter_(rate_limiter_for(settings_.queries_per_second)),
      answer_slots_(max_waiting_answers),
      state_(std::move(state)) {}

net::Task<Result<Answer>> DhtNode::request(Query query, Endpoint to) {
    co_await rate_limiter_.acquire();
    const OutstandingRequests::Key key{next_transaction_id_++, to};
    OutstandingRequests::Waiter waiter(outstanding_, key);
    QV_CO_TRY(send_query(std::move(query), key, /*awaited=*/true));
    auto first = co_await net::race_in_order(waiter.outcome(), net::sleep_for(response_timeout));
    if (first.index() == 1) co_return fail(errors::response_timeout(response_timeout));
    co_return std::get<0>(std::move(first));
}

net::Task<Result<Answer>> DhtNode::request_and_mark(Query query, Contact to) {
    const Family family = family_of(to.address);
    with_table(family, [&](RoutingTable& table) { table.mark_outgoing_request(to.id, net::now()); });
    auto answer = co_await request(std::move(query), to.address);
    with_table(family, [&](RoutingTable& table) {
        answer ? table.mark_response(to.id, net::now()) : table.mark_error(to.id);
    });
    co_return answer;
}

Result<> DhtNode::send_without_waiting(Query query, const Endpoint& to) {
    return send_query(std::move(query), {next_transaction_id_++, to}, /*awaited=*/false);
}

Result<> DhtNode::send_query(Query query, const OutstandingRequests::Key& key, bool awaited) {
    std::array<std::uint8_t, 2> transaction_id{};
    write_big_endian<std::uint16_t>(transaction_id, key.transaction_id);
    Outgoing outgoing{{std::move(query), std::string(ByteView(transaction_id).text())}, key.address};
    if (awaited) outgoing.awaited_as = key.transaction_id;
    return send(std::move(outgoing));
}

Result<> DhtNode::send(Outgoing outgoing) {
    if (tracing())
        platform::log_trace(log_target, "{}: sending {}", outgoing.to.text(), describe(outgoing.message));
    if (!outgoing_.push(std::move(outgoing))) return fail(errors::dht_dead());
    return {};
}

Result<> DhtNode::handle_incoming_message(Message message, const Endpoint& from) {
    if (auto* answer = std::get_if<Answer>(&message.kind)) {
        if (tracing()) platform::log_trace(log_target, "received {} addr={}", describe(message), from.text());
        return deliver_answer(std::move(*answer), message.transaction_id, from);
    }
    if (tracing())
        platform::log_trace(log_target, "received query from {}: {}", from.text(), describe(message));
    auto slot = answer_slots_.try_acquire();
    if (!slot) return fail(errors::too_many_queries());
    const Query& query = std::get<Query>(message.kind);
    Answer response =
        state_.with([&](DhtState& state) { return respond_to(query, from, state, net::now()); });
    return send({.message = {.kind = std::move(response),
                             .transaction_id = std::move(message.transaction_id),
                             .ip = from},
                 .to = from,
                 .answer_slot = std::move(slot)});
}

Result<> DhtNode::deliver_answer(Answer answer, std::string_view transaction_id, const Endpoint& from) {
    if (transaction_id.size() != sizeof(std::uint16_t)) return fail(errors::bad_transaction_id());
    if (!outstanding_.complete({read_big_endian<std::uint16_t>(transaction_id), from}, std::move(answer)))
        return fail(errors::request_not_found());
    return {};
}

void DhtNode::report_send_failure(const Outgoing& outgoing, const Error& error) {
    if (outgoing.awaited_as)
        outstanding_.complete({*outgoing.awaited_as, outgoing.to}, fail(errors::send(error)));
}

}  // namespace qv::dht
