#include <gmock/gmock.h>

#include "base/digest.h"
#include "platform/files.h"
#include "src/cast/discovery/cast_discovery.h"
#include "src/cast/discovery/fixed_receivers.h"
#include "src/cast/discovery/local_networks.h"
#include "src/cast/discovery/mdns_cache.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::cast {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

TEST(DnsMessage, FollowsPointersButNotInCircles) {
    const std::string head = "000084000000000100000000";
    const std::string pointer_record = "000c000100000078";
    const auto records =
        decode_dns_response(parse_hex(head + "016100" + pointer_record + "00040162c00c").value());
    ASSERT_TRUE(records && records->size() == 1);
    EXPECT_EQ(std::get<DnsName>(records->front().data), (DnsName{"b", "a"}));

    for (const std::string& bad :
         {head + "c00c" + pointer_record + "000100", head + "0161c00c" + pointer_record + "000100",
          head + "c0ff" + pointer_record + "000100", head + "016100" + pointer_record + "0009", head,
          std::string("000000000000000000000000")}) {
        EXPECT_FALSE(decode_dns_response(parse_hex(bad).value())) << bad;
    }
}

struct MdnsRecords : testing::Test {
    const DnsName instance{"Kitchen-77", "_googlecast", "_tcp", "local"};
    const DnsName host{"box", "local"};
    const DnsRecord pointer{browse_question().name, DnsType::ptr, false, 4500, instance};
    const DnsRecord service{instance, DnsType::srv, true, 120, ServiceTarget{host, 8009}};
    DnsRecord text(std::vector<std::string> entries) const {
        return {instance, DnsType::txt, true, 4500, TextEntries{std::move(entries)}};
    }
    DnsRecord address(IpAddress ip) const { return {{"BOX", "local"}, DnsType::a, true, 120, ip}; }

    MdnsCache cache;
    const MdnsCache::Time start;
};

TEST_F(MdnsRecords, AreAskedForUntilTheReceiverIsKnownAndRenewedBeforeTheyExpire) {
    EXPECT_TRUE(cache.add({pointer}, start));
    EXPECT_THAT(cache.open_questions(start), SizeIs(2));
    cache.add(
        {address({127, 0, 0, 1}), address({169, 254, 1, 1}), service, text({"FN=Den", "md=Box", "ca=4101"})},
        start);
    EXPECT_THAT(cache.receivers(), IsEmpty());
    cache.add({address({192, 168, 1, 30})}, start);
    EXPECT_THAT(cache.receivers(), ElementsAre(CastDeviceInfo{"Kitchen-77._googlecast._tcp.local.", "Den",
                                                              "Box", "192.168.1.30", 8009, true}));

    EXPECT_THAT(cache.open_questions(start), IsEmpty());
    EXPECT_EQ(cache.next_deadline(start), start + 96s);
    EXPECT_THAT(cache.open_questions(start + 96s), SizeIs(2));
    EXPECT_FALSE(cache.add({service}, start + 97s));
    EXPECT_TRUE(cache.expire(start + 120s));
    EXPECT_THAT(cache.receivers(), IsEmpty());
}

TEST_F(MdnsRecords, ReplaceOlderOnesAndSayGoodbye) {
    cache.add({pointer, service, text({"fn=Den", "ca=4101"}), address({10, 0, 0, 1})}, start);
    cache.add({text({"fn=", "md=\xff", "ca=0x5"}), address({10, 0, 0, 2})}, start + 5s);
    EXPECT_THAT(cache.receivers(),
                ElementsAre(CastDeviceInfo{
                    "Kitchen-77._googlecast._tcp.local.", "Kitchen-77", "", "10.0.0.2", 8009, {}}));
    EXPECT_FALSE(cache.add({{{"printer", "local"}, DnsType::a, true, 120, IpAddress(10, 0, 0, 9)}}, start));
    DnsRecord goodbye = pointer;
    goodbye.ttl = 0;
    EXPECT_TRUE(cache.add({goodbye}, start + 6s));
    EXPECT_THAT(cache.receivers(), IsEmpty());
}

TEST_F(MdnsRecords, OfAFloodKeepNoReceiverOutAndAreBounded) {
    DnsRecord junk = pointer;
    for (int i = 0; i < 2000; ++i) {
        std::get<DnsName>(junk.data).front() = std::to_string(i);
        cache.add({junk}, start);
    }
    cache.add({pointer, service, address({10, 0, 0, 1})}, start + 1s);
    EXPECT_THAT(cache.receivers(), SizeIs(1));
    EXPECT_THAT(cache.open_questions(start + 1s), SizeIs(testing::Le(1024)));
}

TEST(LocalNetworks, AreSweptOnlyWherePrivateAndReal) {
    const std::vector<LocalNetwork> networks{{{11, 0, 0, 2}, 24},
                                             {{172, 17, 0, 1}, 16, 0, true},
                                             {{192, 168, 1, 5}, 30},
                                             {{10, 1, 2, 3}, 8},
                                             {{192, 168, 9, 1}, 31}};
    const std::vector<std::string> texts{"10.1.2.9",  "192.168.001.20", " 1.2.3.4", "::1",
                                         "127.0.0.1", "224.0.0.1",      "10.1.2.3"};
    const auto swept = usable_lan_interfaces(parse_receiver_hints(texts), networks);
    ASSERT_EQ(swept.size(), 254);
    EXPECT_THAT(std::span(swept).first(3),
                ElementsAre(IpAddress(10, 1, 2, 9), IpAddress(192, 168, 1, 6), IpAddress(10, 1, 2, 1)));
    EXPECT_EQ(swept.back(), IpAddress(10, 1, 2, 254));

    EXPECT_EQ(local_address_toward({10, 200, 0, 1}, networks), IpAddress(10, 1, 2, 3));
    EXPECT_EQ(local_address_toward({8, 8, 8, 8}, networks), IpAddress(11, 0, 0, 2));
    EXPECT_EQ(local_address_toward({8, 8, 8, 8}, {}), std::nullopt);
}

TEST(FixedReceivers, AreOnlyThoseOnThisMachine) {
    const test::TemporaryFolder folder;
    const test::TemporaryVariable list("QVUI_CAST_DEVICES", folder / "list.json");
    EXPECT_THAT(publish_cast_devices().value().cast, IsEmpty());
    platform::create_file(folder / "list.json", R"({
        "cast": [{"id": "a", "name": "A", "model": "", "ip": "::1", "port": 1}, {"ip": "192.168.1.5"}, {"ip": "localhost"}, 5],
        "dlna": [{"ip": "127.0.0.1", "location": "", "control_url": "http://127.8.0.1:9/x"},
                 {"ip": "127.0.0.1", "control_url": ""}, {"ip": "127.0.0.1", "location": "http://10.0.0.1/"},
                 {"ip": "127.0.0.1", "rendering_url": "http://me@127.0.0.1/"}, {"ip": "127.0.0.1", "location": "https://127.0.0.1/"}]})")
        .value();
    EXPECT_THAT(publish_cast_devices().value().dlna, SizeIs(1));
    EXPECT_THAT(CastDiscovery().devices(), ElementsAre(CastDeviceInfo{"a", "A", "", "::1", 1, {}}));
}

}  // namespace
}  // namespace qv::cast
