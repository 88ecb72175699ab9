#include "base/address.h"

#include <gtest/gtest.h>

#include <unordered_set>

namespace qv {
namespace {

TEST(IpAddress, ReadsAndWritesEachFormThePublishedWay) {
    const struct {
        std::string_view text, canonical;
    } cases[] = {
        {"0.0.0.0", "0.0.0.0"},
        {"192.168.0.10", "192.168.0.10"},
        {"::", "::"},
        {"::1", "::1"},
        {"0:0:0:0:0:0:0:1", "::1"},
        {"2001:DB8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},  // the first of two equal gaps
        {"2001:0:0:1:0:0:0:1", "2001:0:0:1::1"},        // the longer gap
        {"1:0:2:3:4:5:6:7", "1:0:2:3:4:5:6:7"},         // one zero group is no gap
        {"1:2:3:4:5:6:0:0", "1:2:3:4:5:6::"},
        {"::102:304", "::102:304"},
        {"::ffff:10.0.0.1", "::ffff:10.0.0.1"},
    };
    for (const auto& [text, canonical] : cases) {
        const auto address = IpAddress::parse(text);
        ASSERT_TRUE(address) << text;
        EXPECT_EQ(address->text(), canonical);
    }
}

TEST(IpAddress, RefusesWhatIsNotExactlyAnAddress) {
    using namespace std::string_view_literals;
    for (auto text : {""sv, " 1.2.3.4"sv, "1.2.3.4 "sv, "1.2.3"sv, "1.2.3.256"sv, "01.2.3.4"sv, "0x7f.1"sv,
                      "localhost"sv, "[::1]"sv, "::1%1"sv, ":::"sv, "1.2.3.4\0x"sv, "1.2.3.4\0"sv})
        EXPECT_FALSE(IpAddress::parse(text)) << text;
}

TEST(IpAddress, KnowsItsNetworks) {
    EXPECT_TRUE(IpAddress(172, 31, 255, 1).is_in({172, 16, 0, 0}, 12));
    EXPECT_FALSE(IpAddress(172, 32, 0, 1).is_in({172, 16, 0, 0}, 12));
    EXPECT_TRUE(IpAddress(8, 8, 8, 8).is_in({}, 0));
    EXPECT_FALSE(IpAddress::any_v6().is_in({}, 0));
    EXPECT_TRUE(IpAddress::parse("fe80::1")->is_link_local());
    EXPECT_TRUE(IpAddress::parse("febf::1")->is_link_local());
    EXPECT_FALSE(IpAddress::parse("fec0::1")->is_link_local());
    EXPECT_TRUE(IpAddress::parse("::1")->is_loopback());
    EXPECT_TRUE(IpAddress(239, 1, 2, 3).is_multicast());
    EXPECT_FALSE(IpAddress(240, 1, 2, 3).is_multicast());
}

TEST(IpAddress, MapsVersion4IntoVersion6AndBack) {
    const IpAddress v4(203, 0, 113, 5);
    EXPECT_EQ(v4.as_mapped().text(), "::ffff:203.0.113.5");
    EXPECT_EQ(v4.as_mapped().unmapped(), v4);
    EXPECT_EQ(IpAddress::parse("::1")->unmapped().text(), "::1");
    EXPECT_NE(v4.as_mapped(), v4);
}

TEST(IpAddress, IsPublicUnlessItLeadsIntoOurOwnNetworks) {
    for (auto text : {"1.1.1.1", "100.128.0.1", "172.32.0.1", "198.20.0.1", "223.255.255.255",
                      "::ffff:8.8.8.8", "64:ff9b::808:808", "2002:808:808::1", "2001:4860::1", "3fff::1"})
        EXPECT_TRUE(is_public_address(IpAddress::parse(text).value())) << text;
    for (auto text : {"0.1.2.3",
                      "10.0.0.1",
                      "100.127.0.1",
                      "127.9.9.9",
                      "169.254.169.254",
                      "172.31.0.1",
                      "192.168.0.1",
                      "198.19.0.1",
                      "224.0.0.1",
                      "255.255.255.255",
                      "::",
                      "::1",
                      "::10.0.0.1",
                      "::ffff:127.0.0.1",
                      "64:ff9b::a00:1",
                      "2002:c0a8:1::808:808",
                      "2001::1",
                      "fd00::1",
                      "fe80::1",
                      "ff02::1"})
        EXPECT_FALSE(is_public_address(IpAddress::parse(text).value())) << text;
}

TEST(Endpoint, ReadsAndWrites) {
    for (auto text : {"10.0.0.1:80", "[::1]:65535", "[fe80::1%2]:0"}) {
        const auto endpoint = Endpoint::parse(text);
        ASSERT_TRUE(endpoint) << text;
        EXPECT_EQ(endpoint->text(), text);
    }
    for (auto text : {"10.0.0.1", "10.0.0.1:", "10.0.0.1:65536", "10.0.0.1:+1", "10.0.0.1:-1", "[10.0.0.1]:1",
                      "::1:80", "[::1]", "[::1%]:1", "[::1%+1]:1", "[]:1", "[:1", "host:80", ":80", ""})
        EXPECT_FALSE(Endpoint::parse(text)) << text;
}

TEST(Endpoint, ServesAsAKey) {
    std::unordered_set<Endpoint> seen{{{10, 0, 0, 1}, 80}};
    EXPECT_TRUE(seen.contains({{10, 0, 0, 1}, 80}));
    EXPECT_FALSE(seen.contains({{10, 0, 0, 1}, 81}));
    EXPECT_LT((Endpoint{{10, 0, 0, 1}, 81}), (Endpoint{{10, 0, 0, 2}, 80}));
}

}  // namespace
}  // namespace qv
