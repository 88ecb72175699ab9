#include "engine/dht/routing_table.h"

#include <gmock/gmock.h>

#include "tests/engine/dht/samples.h"

namespace qv::dht {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

const TimePoint now = TimePoint() + 10h;

void make_bad(RoutingTable& table, const Contact& contact) {
    table.mark_outgoing_request(contact.id, now);
    table.mark_error(contact.id);
    table.mark_error(contact.id);
}

TEST(RoutingTable, StatusFollowsAgesAndErrors) {
    using Age = std::optional<std::chrono::seconds>;
    const Age never;
    const struct {
        Age request, response, query;
        unsigned errors;
        NodeStatus status;
    } cases[] = {
        {never, never, never, 5, NodeStatus::unknown},     {60s, 60s, never, 2, NodeStatus::bad},
        {60s, 899s, never, 1, NodeStatus::good},           {900s, 900s, never, 0, NodeStatus::unknown},
        {901s, 901s, never, 0, NodeStatus::questionable},  {10s, 901s, never, 0, NodeStatus::unknown},
        {2000s, 2000s, 899s, 0, NodeStatus::good},         {never, never, 10s, 0, NodeStatus::unknown},
        {never, never, 901s, 0, NodeStatus::questionable}, {-5s, -5s, never, 0, NodeStatus::good},
    };
    const auto time = [](Age age) { return age ? std::optional(now - *age) : std::nullopt; };
    for (const auto& one : cases) {
        const RoutingTableNode node{{}, time(one.request), time(one.response), time(one.query), one.errors};
        EXPECT_EQ(node.status(now), one.status) << "case " << &one - cases;
    }
}

TEST(RoutingTable, SplitsOnlyAroundItsOwnId) {
    RoutingTable table(id_of("00"), now);
    for (unsigned i = 0; i < 8; ++i) EXPECT_EQ(table.add_node(contact(0x80 + i), now), InsertResult::added);
    EXPECT_EQ(table.add_node(contact(0x90), now), InsertResult::ignored);
    ASSERT_EQ(table.tree().data.size(), 3U) << "the split stays";
    EXPECT_EQ(table.tree().data[1].range.end_inclusive.hex(), "7" + std::string(39, 'f'));
    EXPECT_EQ(table.tree().data[2].range.start, id_of("80"));

    // These share three leading bits with the own id: one insertion splits several times.
    for (unsigned i = 0; i < 9; ++i) EXPECT_EQ(table.add_node(contact(0x0c + i), now), InsertResult::added);
    EXPECT_EQ(table.tree().size, 17U);
    EXPECT_TRUE(RoutingTable::restore(table.id(), Family::v4, table.tree(), 0));
    for (const BucketTreeNode& node : table.tree().data)
        EXPECT_TRUE(node.range.contains(node.range.random_id()));
}

TEST(RoutingTable, AtItsLimitOnlyReplacesBadContacts) {
    RoutingTable table(id_of("00"), now, 2);
    table.add_node(contact(1), now);
    table.add_node(contact(2), now);
    EXPECT_EQ(table.add_node({contact(1).id, host(99)}, now), InsertResult::was_existing);
    EXPECT_EQ(table.add_node(contact(3), now), InsertResult::ignored);
    make_bad(table, contact(2));
    EXPECT_EQ(table.add_node(contact(3), now), InsertResult::replaced_bad);
    EXPECT_THAT(table.closest_to(id_of("00"), now), ElementsAre(contact(1), contact(3)));
    EXPECT_EQ(table.tree().size, 2U);
    EXPECT_EQ(table.insertions(), 3U);
}

TEST(RoutingTable, ClosestGoesByStatusBeforeDistance) {
    RoutingTable table(id_of("00"), now);
    for (unsigned i = 0; i < 10; ++i) table.add_node(contact(i), now);
    table.mark_response(contact(9).id, now);
    make_bad(table, contact(0));
    EXPECT_THAT(table.closest_to(id_of("02"), now),
                ElementsAre(contact(9), contact(2), contact(3), contact(1), contact(6), contact(7),
                            contact(4), contact(5)));
}

}  // namespace
}  // namespace qv::dht
