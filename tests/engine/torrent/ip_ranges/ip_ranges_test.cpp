#include <gtest/gtest.h>

#include "engine/torrent/ip_ranges/ip_list_reader.h"
#include "engine/torrent/ip_ranges/load_blocklist.h"
#include "net/runtime.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::engine {
namespace {

using test::failure_of;

IpAddress ip(std::string_view text) { return IpAddress::parse(text).value(); }

Result<IpRangeSet> read_bytewise(std::string_view list) {
    IpListReader reader;
    for (std::size_t i = 0; i < list.size(); ++i) QV_TRY(reader.feed(list.substr(i, 1)));
    return reader.finish();
}

std::string gzip(const std::string& text) {
    const test::TemporaryFolder folder;
    EXPECT_OK(platform::create_file(folder / "list", text));
    return platform::run_program({.program = "/bin/gzip", .arguments = {"-c", folder / "list"}})
        .value()
        .output;
}

const std::string list =
    "# comment:9.9.9.9-9.9.9.9\n\n"
    " corp:1.2.3.0-1.2.3.255 \r\n"
    "inside:1.2.3.4-1.2.3.5\n"
    "a:b:2.0.0.1-2.0.0.1\n"
    "3.0.0.0-3.0.0.9\n"
    "x:4.0.0.0 - 4.0.0.9\n"
    "x:5.0.0.0-2001:db8::1\n"
    "backwards:6.0.0.9-6.0.0.0\n"
    "top:255.0.0.0-255.255.255.255\n"
    "net:2001:db8::-2001:db8::ffff";

TEST(IpList, HoldsTheRangesOfItsValidLines) {
    for (const std::string& bytes : {list, gzip(list)}) {
        const auto set = read_bytewise(bytes);
        ASSERT_OK(set);
        EXPECT_EQ(set->size(), 6U);
        for (const auto* in :
             {"1.2.3.0", "1.2.3.6", "1.2.3.255", "2.0.0.1", "255.255.255.254", "2001:db8::ffff"})
            EXPECT_TRUE(set->contains_address(ip(in))) << in;
        for (const auto* out : {"1.2.2.255", "1.2.4.0", "2.0.0.2", "3.0.0.1", "4.0.0.1", "5.0.0.1", "6.0.0.5",
                                "9.9.9.9", "255.255.255.255", "::ffff:1.2.3.4", "2001:db8::1:0"})
            EXPECT_FALSE(set->contains_address(ip(out))) << out;
    }
}

TEST(IpList, RefusesWhatIsDamaged) {
    const std::string packed = gzip(list);
    std::string corrupt = packed;
    corrupt[corrupt.size() - 6] ^= 1;
    EXPECT_EQ(failure_of(read_bytewise("x")), "content too short: not enough data to determine compression");
    EXPECT_EQ(failure_of(read_bytewise("a\xff\n")), "stream did not contain valid UTF-8");
    EXPECT_EQ(failure_of(read_bytewise(packed.substr(0, packed.size() - 1))), "gzip stream breaks off");
    EXPECT_EQ(failure_of(read_bytewise(corrupt)), "corrupt gzip stream");
    EXPECT_EQ(failure_of(read_bytewise(gzip(std::string(1 << 20, 'x')))), "a line of the list is too long");
}

TEST(IpList, LoadsFromAFileAndFromAServer) {
    const test::TemporaryFolder folder;
    ASSERT_OK(platform::create_file(folder / "list", list));
    EXPECT_EQ(net::block_on(load_blocklist("file://" + (folder / "list").native())).value().size(), 6U);

    test::StandInService server;
    server.answer("/list", test::http_answer(200, gzip(list)));
    EXPECT_EQ(net::block_on(load_blocklist(server.url("/list"))).value().size(), 6U);
    EXPECT_EQ(failure_of(net::block_on(load_blocklist(server.url("/gone")))),
              "error fetching list: HTTP 404 Not Found");
}

TEST(PeerFilter, JudgesAMappedAddressAsTheIpv4AddressItStandsFor) {
    const PeerFilter filter{IpRangeSet({{ip("1.0.0.0"), ip("1.0.0.9")}}),
                            IpRangeSet({{ip("1.0.0.0"), ip("2.0.0.0")}})};
    EXPECT_EQ(filter.check(ip("::ffff:1.0.0.5")), PeerFilter::Verdict::in_blocklist);
    EXPECT_EQ(filter.check(ip("::ffff:1.0.1.0")), PeerFilter::Verdict::allowed);
    EXPECT_EQ(filter.check(ip("3.0.0.0")), PeerFilter::Verdict::not_in_allowlist);
}

}  // namespace
}  // namespace qv::engine
