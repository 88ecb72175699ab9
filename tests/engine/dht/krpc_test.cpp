#include "engine/dht/krpc.h"

#include <gmock/gmock.h>

#include "tests/engine/dht/samples.h"
#include "tests/support/results.h"

namespace qv::dht {
namespace {

using test::failure_of;

const Id160 a = Id160::from_bytes("aaaaaaaaaaaaaaaaaaaa").value();
const Id160 b = Id160::from_bytes("bbbbbbbbbbbbbbbbbbbb").value();
const std::string id_a = "2:id20:aaaaaaaaaaaaaaaaaaaa";

TEST(Krpc, WritesAndReadsEachKindToTheByte) {
    const Endpoint v4 = at("65.66.67.68:17734");  // "ABCDEF"
    const Endpoint v6 = at("[6161:6161:6161:6161:6161:6161:6161:6161]:17734");
    const std::pair<Message, std::string> cases[] = {
        {{PingRequest{a}, "tt"}, "d1:ad" + id_a + "e1:q4:ping1:t2:tt1:y1:qe"},
        {{FindNodeRequest{a, b, WantedFamilies{true, true}}, ""},
         "d1:ad" + id_a + "6:target20:bbbbbbbbbbbbbbbbbbbb4:wantl2:n42:n6ee1:q9:find_node1:t0:1:y1:qe"},
        {{GetPeersRequest{a, b, WantedFamilies()}, "t", "LT"},
         "d1:ad" + id_a + "9:info_hash20:bbbbbbbbbbbbbbbbbbbb4:wantlee1:q9:get_peers1:t1:t1:v2:LT1:y1:qe"},
        {{AnnouncePeer{a, 0, b, 4240, "tok"}, "t"},
         "d1:ad" + id_a +
             "12:implied_porti0e9:info_hash20:bbbbbbbbbbbbbbbbbbbb4:porti4240e5:token3:toke"
             "1:q13:announce_peer1:t1:t1:y1:qe"},
        {{Response{a, std::vector{v4, v6}, std::vector{Contact{b, v4}}, std::vector<Contact>(), "k"},
          "t",
          {},
          v4},
         "d2:ip6:ABCDEF1:rd" + id_a +
             "5:nodes26:bbbbbbbbbbbbbbbbbbbbABCDEF6:nodes60:5:token1:k"
             "6:valuesl6:ABCDEF18:aaaaaaaaaaaaaaaaEFee1:t1:t1:y1:re"},
        {{Response{a, std::vector<Endpoint>()}, "t"}, "d1:rd" + id_a + "6:valueslee1:t1:t1:y1:re"},
        {{ErrorDescription{201, "no"}, "t"}, "d1:eli201e2:noe1:t1:t1:y1:ee"},
    };
    for (const auto& [message, datagram] : cases) {
        EXPECT_EQ(ByteView(encode_message(message)).text(), datagram);
        EXPECT_TRUE(decode_message(datagram) == message) << datagram;
    }
}

TEST(Krpc, RefusesWhatIsMalformedAndSkipsWhatIsUnknown) {
    const std::string response = "1:rd" + id_a + "e";
    const std::pair<std::string, std::string> cases[] = {
        {response + "1:q4:ping1:t0:1:y1:r1:zld1:xi1eee", "(no failure)"},
        {response + "1:y1:r", "missing field `t`"},
        {response + "1:t0:1:t0:1:y1:r", "duplicate field `t`"},
        {response + "1:t0:1:y1:x", R"(invalid value: "x", expected "q", "e" or "r" bencode string)"},
        {response + "2:ip5:123451:t0:1:y1:r", "18 bytes for SocketAddrV6 or 6 bytes for SocketAddrV4"},
        {response + "1:eli1ee1:t0:1:y1:r", "invalid length 1, expected a list [i32, string]"},
        {response + "1:ade1:q4:ping1:t0:1:y1:q", "cannot deserialize message as request"},
        {response + "1:t0:1:y1:e", "cannot deserialize message as error"},
        {"1:t0:1:y1:r", "cannot deserialize message as response"},
        {"1:ade1:q4:vote1:t0:1:y1:q", R"(unsupported method "vote")"},
        {"1:ad" + id_a + "e1:q9:find_node1:t0:1:y1:q", "missing field `target`"},
        {"1:rd2:id3:abce1:t0:1:y1:r", "invalid length 3, expected 20 bytes"},
        {"1:rd" + id_a + "5:nodes27:" + std::string(27, 'n') + "e1:t0:1:y1:r",
         "invalid length 27, expected 26 bytes"},
    };
    for (const auto& [keys, text] : cases)
        EXPECT_THAT(failure_of(decode_message("d" + keys + "e")), testing::StartsWith(text)) << keys;
}

}  // namespace
}  // namespace qv::dht
