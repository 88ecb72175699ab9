#include "engine/dht/state_file.h"

#include <gmock/gmock.h>

#include "engine/dht/dht.h"
#include "net/test_runtime.h"
#include "net/udp.h"
#include "platform/files.h"
#include "tests/engine/dht/samples.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::dht {
namespace {

using namespace std::chrono_literals;
using test::failure_of;

const TimePoint now = TimePoint() + 10h;

std::string replaced(std::string text, std::string_view from, std::string_view to) {
    return text.replace(text.find(from), from.size(), to);
}

// A table that was split once, with eight contacts in the upper half.
std::string split_table_json() {
    DhtState state = DhtState::fresh(id_of("00"), now);
    for (unsigned i = 0; i < 9; ++i) state.table_v4.add_node(contact(0x80 + i), now);
    return write_dht_json({at("[::]:6881"), state}, now);
}

TEST(DhtJson, IsWrittenToTheByteAndReadBackWithoutItsTimes) {
    DhtState state = DhtState::fresh(id_of("00"), now - 850ms);
    state.table_v4.add_node(contact(1), now);
    state.table_v4.mark_response(contact(1).id, now - 12500ms);
    state.peer_store = PeerStore(
        {.tokens = {{{1, 2, 3, 255}, contact(1)}},
         .peers = {{id_of("00"), {{at("[::1]:2"), std::chrono::system_clock::time_point(1500ms)}}}}});
    const std::string text = write_dht_json({at("[::]:6881"), state}, now);
    const std::string zero = id_of("00").hex();
    const std::string root =
        fmt::format(R"("bits":160,"start":"{}","end_inclusive":"{}")", zero, std::string(40, 'f'));
    EXPECT_EQ(
        text,
        fmt::format(
            R"({{"addr":"[::]:6881","table":{{"id":"{0}","size":1,"buckets":{{"data":[{{{2},"data":{{"Leaf":)"
            R"({{"nodes":[{{"id":"{1}","addr":"10.0.0.1:6881","status":"Good","last_request_ago":)"
            R"({{"secs":12,"nanos":500000000}},"last_response_ago":{{"secs":12,"nanos":500000000}},)"
            R"("errors_in_a_row":0}}],"last_refreshed":"12.5s"}}}}}}],"size":1,"max_size":512}}}},)"
            R"("table_v6":{{"id":"{0}","size":0,"buckets":{{"data":[{{{2},"data":{{"Leaf":{{"nodes":[],)"
            R"("last_refreshed":"850ms"}}}}}}],"size":0,"max_size":512}}}},"peer_store":{{"self_id":"{0}",)"
            R"("max_remembered_tokens":1000,"max_remembered_peers":1000,"max_distance":"00000{3}",)"
            R"("tokens":[{{"token":[1,2,3,255],"node_id":"{1}","addr":"10.0.0.1:6881"}}],"peers":{{"{0}":)"
            R"([{{"addr":"[::1]:2","time":"1970-01-01T00:00:01.500Z"}}]}},"peers_len":1}}}})",
            zero, contact(1).id.hex(), root, std::string(35, 'f')));

    auto read = read_dht_json(replaced(text, R"("peers_len":1)", R"("peers_len":5)"), now);
    ASSERT_OK(read);
    EXPECT_THAT(read->state.table_v4.doubtful_contacts(now), testing::ElementsAre(contact(1)));
    EXPECT_EQ(read->state.peer_store.peer_count(), 1U);
    EXPECT_TRUE(
        read->state.peer_store.store_peer({contact(1).id, 1, id_of("00"), 0, "\1\2\3\xff"}, host(1), {}));
    EXPECT_OK(read_dht_json(text.substr(0, text.find(R"(,"table_v6")")) + "}", now));
}

TEST(DhtJson, ADamagedTableIsRefused) {
    const std::string ninth =
        fmt::format(R"("nodes":[{{"id":"{}","addr":"1.1.1.1:1"}},{{)", id_of("80").hex());
    const std::array<std::string, 3> cases[] = {
        {"[1,2]", "[1,3]", "index out of range"},
        {"[1,2]", "[0,2]", "a bucket comes before its parent"},
        {"[1,2]", "[2,1]", "a bucket has the wrong range"},
        {R"("bits":159)", R"("bits":200)", "a bucket has the wrong range"},
        {R"("LeftRight":[1,2])", R"("Leaf":{"nodes":[]})", "a bucket is not part of the tree"},
        {R"("LeftRight")", R"("Other")", "expected either"},
        {R"("nodes":[{)", ninth, "a bucket is overfull"},
        {R"("id":"81)", R"("id":"80)", "contacts are out of order"},
        {R"("id":"80)", R"("id":"70)", "a contact lies outside its bucket"},
        {"10.0.0.128:6881", "[::1]:6881", "a contact of the other family"},
        {R"("size":8,"max_size")", R"("size":7,"max_size")", "wrong number of contacts"},
        {R"("max_size":512)", R"("max_size":7)", "wrong number of contacts"},
    };
    for (const auto& [from, to, fault] : cases)
        EXPECT_THAT(failure_of(read_dht_json(replaced(split_table_json(), from, to), now)),
                    testing::HasSubstr(fault));
}

TEST(DhtJson, AHugeInsertionCountCostsNoMemory) {
    const auto read =
        read_dht_json(replaced(split_table_json(), R"("size":8)", R"("size":18446744073709551615)"), now);
    ASSERT_OK(read);
    EXPECT_EQ(read->state.table_v4.closest_to(id_of("00"), now).size(), 8U);
}

TEST(DhtStateFile, ANodeStartsOverADamagedFileAndComesBackWithItsIdAndPort) {
    RUN_IN_OWN_NETWORK();
    const test::TemporaryFolder folder;
    const auto file = folder / "dht.json";
    ASSERT_OK(platform::create_file(file, "{"));
    const auto run_for = [&](std::chrono::seconds time) {
        const net::TestRuntime runtime;
        const DhtConfig config{.bootstrap_hosts = std::vector<std::string>{"127.0.0.1:9"}};
        const auto node = net::block_on(load_dht_state({.file = file}, config)).value();
        net::block_on(net::sleep_for(time));
        return std::pair(node->id(), node->settings().listen_address);
    };
    const auto unsaved = run_for(59s);
    EXPECT_EQ(platform::read_file(file), "{");
    const auto saved = run_for(61s);
    EXPECT_NE(saved.first, unsaved.first);
    EXPECT_EQ(run_for(0s), saved);
    {
        const auto holder = net::UdpSocket::bind({IpAddress::any_v6(), saved.second.port});
        const auto beside = run_for(0s);
        EXPECT_EQ(beside.first, saved.first);
        EXPECT_NE(beside.second, saved.second);
    }
    EXPECT_EQ(platform::list_folder(folder.path())->size(), 1U);

    EXPECT_THAT(failure_of(net::block_on(load_dht_state({.file = file / "below" / "dht.json"}, {}))),
                testing::StartsWith("error creating dir \""));
}

}  // namespace
}  // namespace qv::dht
