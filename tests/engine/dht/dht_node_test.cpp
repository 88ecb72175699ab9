// A node without a socket, in a world whose other nodes are one function, on the test clock.
#include "engine/dht/dht_node.h"

#include <gmock/gmock.h>

#include <functional>

#include "engine/dht/bootstrap.h"
#include "engine/dht/dht.h"
#include "engine/dht/lookup.h"
#include "engine/dht/lookup_nodes.h"
#include "engine/dht/maintenance.h"
#include "net/test_runtime.h"
#include "tests/engine/dht/samples.h"
#include "tests/support/results.h"

namespace qv::dht {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using testing::ElementsAre;
using testing::IsEmpty;

class DhtWorld : public testing::Test {
protected:
    DhtWorld() { net::spawn(carry_messages()); }

    void add_to_table(const Contact& contact) {
        node->with_table(family_of(contact.address),
                         [&](auto& table) { table.add_node(contact, net::now()); });
    }
    static void pass(net::Clock::duration time) { net::block_on(net::sleep_for(time)); }

    // Where the queries of a kind went.
    template <class Request>
    std::vector<Endpoint> asked() const {
        std::vector<Endpoint> addresses;
        for (const Outgoing& one : sent) {
            const auto* query = std::get_if<Query>(&one.message.kind);
            if (query && std::holds_alternative<Request>(*query)) addresses.push_back(one.to);
        }
        return addresses;
    }

    Response response_to(Query query, const Endpoint& from) {
        EXPECT_OK(node->handle_incoming_message({std::move(query), "any id"}, from));
        pass(1ms);
        EXPECT_EQ(sent.back().to, from);
        EXPECT_EQ(sent.back().message.ip, from);
        EXPECT_EQ(sent.back().message.transaction_id, "any id");
        return std::get<Response>(std::get<Answer>(sent.back().message.kind));
    }

    net::Task<> carry_messages() {
        for (;;) {
            const auto next = co_await queue.receiver.receive();
            sent.push_back({next.value().message, next->to, next->awaited_as});
            if (!next->awaited_as) continue;
            const auto answer = world(next->to);
            if (!answer) continue;

            EXPECT_OK(node->handle_incoming_message({*answer, next->message.transaction_id}, next->to));
        }
    }

    std::function<std::optional<Answer>(const Endpoint&)> world = [](const Endpoint&) {
        return std::nullopt;
    };
    std::vector<Outgoing> sent;
    net::Queue<Outgoing> queue;
    std::shared_ptr<DhtNode> node;
    net::TestRuntime runtime;  // ends its tasks before the rest goes

    void SetUp() override {
        node = std::make_shared<DhtNode>(DhtState::fresh(id_of("00"), net::now()), DhtNode::Settings(),
                                         queue.sender);
    }
};

TEST_F(DhtWorld, AQueryIsAnsweredOnlyFromWhereItWentAndInTime) {
    const auto start = net::now();
    auto asking = net::spawn(node->request(PingRequest(), host(1)));
    pass(1s);
    const Message answer{Response(), sent.at(0).message.transaction_id};
    EXPECT_EQ(failure_of(node->handle_incoming_message(answer, at("10.0.0.1:1"))),
              "outstanding request not found");
    EXPECT_EQ(failure_of(node->handle_incoming_message({Response(), "abc"}, host(1))), "bad transaction id");
    EXPECT_EQ(failure_of(*net::block_on(asking.result())), "timeout at 10s");
    EXPECT_EQ(net::now() - start, 10s);
    EXPECT_EQ(failure_of(node->handle_incoming_message(answer, host(1))), "outstanding request not found");
}

TEST_F(DhtWorld, AWaiterRemovesOnlyItsOwnEntry) {
    OutstandingRequests requests;
    const OutstandingRequests::Key key{7, host(1)};
    std::optional<OutstandingRequests::Waiter> older(std::in_place, requests, key);
    OutstandingRequests::Waiter newer(requests, key);
    EXPECT_EQ(failure_of(net::block_on(older->outcome())), "dht is dead");
    older.reset();
    EXPECT_TRUE(requests.complete(key, Answer()));
    EXPECT_OK(net::block_on(newer.outcome()));
}

TEST_F(DhtWorld, QueriesArePacedButAnswersAreNot) {
    for (unsigned i = 0; i < 300; ++i) net::spawn(node->request(PingRequest(), host(i)));
    pass(50ms);
    EXPECT_EQ(sent.size(), 25U);
    response_to(PingRequest(), host(1));
    pass(500ms);
    EXPECT_EQ(asked<PingRequest>().size(), 150U);
}

TEST_F(DhtWorld, AnswersQueriesFromItsTablesAndItsPeerStore) {
    const Contact v6{id_of("06"), at("[2001:db8::6]:6")};
    add_to_table(contact(4));
    add_to_table(v6);
    const Id160 stranger = id_of("ff");
    EXPECT_EQ(response_to(PingRequest{stranger}, host(9)), Response{node->id()});
    EXPECT_EQ(response_to(FindNodeRequest{stranger}, host(9)),
              (Response{.id = node->id(), .nodes = std::vector{contact(4)}}));
    EXPECT_EQ(response_to(FindNodeRequest{stranger, {}, WantedFamilies()}, host(9)), Response{node->id()});

    const Endpoint from = at("[2001:db8::9]:9");
    const Response first = response_to(GetPeersRequest{stranger, node->id()}, from);
    EXPECT_EQ(first,
              (Response{node->id(), std::vector<Endpoint>(), {}, std::vector{v6}, first.token.value()}));
    EXPECT_EQ(response_to(AnnouncePeer{stranger, 0, node->id(), 1, "bad!"}, from), Response{node->id()});
    response_to(AnnouncePeer{stranger, 0, node->id(), 2, *first.token}, from);
    const Response second =
        response_to(GetPeersRequest{stranger, node->id(), WantedFamilies{true, true}}, host(9));
    EXPECT_THAT(second.values.value(), ElementsAre(at("[2001:db8::9]:2")));
    EXPECT_TRUE(second.nodes && second.nodes6);
}

TEST_F(DhtWorld, ANodeLookupGoesFourHopsDeepAndFillsTheTable) {
    world = [](const Endpoint& to) {
        return Response{.nodes = std::vector{contact(to.address.bytes()[3] + 1U)}};
    };
    EXPECT_OK(net::block_on(find_node_lookup(node, id_of("00"), {host(1)})));
    EXPECT_THAT(asked<FindNodeRequest>(), ElementsAre(host(1), host(2), host(3), host(4), host(5)));
    const RoutingTable table = node->snapshot().table_v4;
    EXPECT_EQ(table.tree().size, 4U);
    EXPECT_THAT(table.doubtful_contacts(net::now()), IsEmpty());

    world = [](const Endpoint&) { return ErrorDescription{202, "server error"}; };
    EXPECT_EQ(failure_of(net::block_on(find_node_lookup(node, {}, {host(1), host(2)}))),
              "no successful lookups, 2 errors");
}

TEST_F(DhtWorld, ASearchReturnsPeersAnnouncesToNearNodesAndEndsWithItsStream) {
    const Id160 info_hash = id_of("abcd");
    const Contact near{id_of("abcdff"), host(2)};
    world = [&](const Endpoint& to) {
        if (to == near.address) return Response{.values = std::vector{host(77)}, .token = "near"};
        return Response{.nodes = std::vector{near}, .token = "far"};
    };
    std::optional<DhtPeerStream> stream = get_peers(node, info_hash, 4240);
    pass(5500ms);
    add_to_table({id_of("abcc"), host(1)});
    EXPECT_EQ(net::block_on(net::with_timeout(1s, stream->next())), host(77));
    pass(59s);
    EXPECT_THAT(asked<AnnouncePeer>(), ElementsAre(near.address));
    EXPECT_THAT(
        sent,
        testing::Contains(testing::Field(
            &Outgoing::message,
            testing::Field(&Message::kind, KrpcKind(AnnouncePeer{node->id(), 0, info_hash, 4240, "near"})))));
    pass(10s);
    EXPECT_EQ(asked<AnnouncePeer>().size(), 2U) << "again after a minute";

    stream.reset();
    sent.clear();
    pass(1h);
    EXPECT_THAT(sent, IsEmpty());
}

TEST_F(DhtWorld, ANodeThatInventsEverNearerNodesCannotQueueQueriesWithoutEnd) {
    std::uint32_t distance = 0xffffffff;
    world = [&](const Endpoint& to) {
        std::vector<Contact> invented(600);
        for (Contact& one : invented) one = {id_of(fmt::format("{:08x}", --distance)), to};
        return Response{.nodes = invented};
    };
    net::spawn(find_node_lookup(node, id_of("00"), {host(1)}));
    pass(50ms);
    world = [](const Endpoint&) { return std::nullopt; };
    pass(1h);
    EXPECT_LT(sent.size(), 1100U);
}

TEST_F(DhtWorld, OneHostCannotBuryTheHonestPeersUnderInventedOnes) {
    const Endpoint honest_peer = host(999);
    world = [&, distance = 0xffffU](const Endpoint& to) mutable {
        if (to == host(2)) return Response{.values = {{honest_peer}}};
        std::vector<Contact> aliases(8);
        for (Contact& one : aliases) one = {id_of(fmt::format("{:08x}", --distance)), {to.address, 1}};
        return Response{.values = std::vector(2000, host(666)), .nodes = aliases};
    };
    add_to_table(contact(1));
    add_to_table(contact(2));
    net::Queue<Endpoint> found;
    net::spawn(get_peers_lookup(node, {id_of("00"), std::nullopt, found.sender}, Family::v4));
    pass(10s);
    std::vector<Endpoint> peers;
    while (const auto peer = found.receiver.try_receive()) peers.push_back(*peer);
    EXPECT_LT(peers.size(), 500U);
    EXPECT_GT(std::ranges::count(peers, honest_peer), 0);
}

TEST_F(DhtWorld, QueriesThatComeFasterThanAnswersLeaveAreDropped) {
    int answered = 0;
    for (int i = 0; i < 10'000; ++i)
        answered += node->handle_incoming_message({PingRequest(), "t"}, host(1)) ? 1 : 0;
    EXPECT_LT(answered, 1000);
    EXPECT_OK(node->send_without_waiting(PingRequest(), host(2))) << "our own queries still leave";
    pass(1s);
    response_to(PingRequest(), host(1));
}

TEST(LookupNodes, AFullListDropsTheFarthestNodeThatNeverAnswered) {
    const TimePoint now;
    LookupNodes nodes(id_of("00"), 2);
    EXPECT_TRUE(nodes.should_request(contact(9), 0, now));
    EXPECT_TRUE(nodes.should_request(contact(5), 0, now));
    nodes.mark_answered(host(9), false);
    EXPECT_FALSE(nodes.should_request(contact(6), 0, now));
    EXPECT_TRUE(nodes.should_request(contact(4), 0, now));
    EXPECT_FALSE(nodes.should_request(contact(9), 0, now + 60s));
    EXPECT_TRUE(nodes.should_request(contact(9), 0, now + 61s));
    EXPECT_FALSE(nodes.should_request(contact(5), 0, now + 61s));
}

TEST_F(DhtWorld, TheBootstrapRetriesForADay) {
    const auto start = net::now();
    world = [&](const Endpoint&) {
        return net::now() - start > 2min ? std::optional(Response{.nodes = std::vector{contact(1)}})
                                         : std::nullopt;
    };
    EXPECT_OK(net::block_on(run_bootstrap(node, {"10.0.0.1:6881"})));
    EXPECT_LT(net::now() - start, 5min);

    testing::internal::CaptureStderr();  // a thousand warnings
    EXPECT_EQ(failure_of(net::block_on(run_bootstrap(node, {"no port"}))), "bootstrapping failed");
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr("error in bootstrap: error looking up no port: invalid socket address"));
    EXPECT_GT(net::now() - start, 23h);
    EXPECT_EQ(failure_of(net::block_on(run_bootstrap(node, {}))), "bootstrapping failed");
}

TEST_F(DhtWorld, TheBootstrapAsksAHostAgainUntilItNamesAnotherNodeThatAnswers) {
    world = [](const Endpoint&) { return Response(); };
    const auto start = net::now();
    EXPECT_OK(net::block_on(run_bootstrap(node, {"10.0.0.1:6881"})));
    EXPECT_GT(net::now() - start, 23h);

    const Endpoint bootstrap_host = host(9);
    const Contact ourselves{node->id(), host(8)};
    std::vector<std::vector<Contact>> named{{contact(1)}, {contact(2)}, {ourselves}, {}};  // the last first
    world = [&](const Endpoint& to) -> std::optional<Answer> {
        if (to == contact(2).address) return std::nullopt;
        if (to != bootstrap_host) return Response();
        const auto nodes = named.back();
        named.pop_back();
        return Response{.nodes = nodes};
    };
    EXPECT_OK(net::block_on(run_bootstrap(node, {bootstrap_host.text()})));
    EXPECT_THAT(named, IsEmpty());
}

TEST_F(DhtWorld, TheBootstrapDoesNotWaitForAHostThatAnsweredAndWentAway) {
    bool gone = false;
    world = [&](const Endpoint& to) -> std::optional<Answer> {
        if (to != host(1)) return Response{.nodes = std::vector{contact(3)}};
        return std::exchange(gone, true) ? std::nullopt : std::optional(Response());
    };
    const auto start = net::now();
    EXPECT_OK(net::block_on(run_bootstrap(node, {host(1).text(), host(2).text()})));
    EXPECT_LT(net::now() - start, 1min);
}

TEST_F(DhtWorld, MaintenancePingsDoubtfulContactsAndRefreshesSilentBuckets) {
    world = [](const Endpoint& to) { return to == host(1) ? std::optional(Answer()) : std::nullopt; };
    add_to_table(contact(1));
    add_to_table(contact(2));
    net::spawn(maintain_table(node, Family::v4));
    pass(899s);
    EXPECT_THAT(asked<PingRequest>(), ElementsAre(host(1), host(2), host(2))) << "the second is bad by now";
    EXPECT_THAT(asked<FindNodeRequest>(), IsEmpty());
    world = [](const Endpoint&) { return std::nullopt; };
    pass(2s);
    EXPECT_THAT(asked<FindNodeRequest>(), ElementsAre(host(1), host(2)));
}

}  // namespace
}  // namespace qv::dht
