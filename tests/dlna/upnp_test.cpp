// Devices that lie, and the formats that devices speak.
#include <gmock/gmock.h>

#include "net/runtime.h"
#include "src/cast/server/served_item.h"
#include "src/dlna/renderer/media_types.h"
#include "src/dlna/renderer/renderer.h"
#include "src/dlna/upnp/ssdp.h"
#include "src/dlna/upnp/trust.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"

namespace qv::dlna {
namespace {

using test::http_answer;
using test::http_redirect;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(DeviceTrust, OnlyPrivateRangesAreLocal) {
    for (const char* text : {"10.1.2.3", "172.31.0.1", "192.168.0.1", "fd00::1", "::ffff:10.0.0.1"}) {
        EXPECT_TRUE(is_local_network_address(IpAddress::parse(text).value(), false)) << text;
    }
    for (const char* text : {"172.32.0.1", "169.254.0.1", "100.64.0.1", "0.0.0.0", "fe80::1", "127.0.0.1",
                             "::1", "::ffff:127.0.0.1"}) {
        EXPECT_FALSE(is_local_network_address(IpAddress::parse(text).value(), false)) << text;
    }
}

TEST(DeviceTrust, ALyingDeviceLeadsNowhereAndHoldsNothingUp) {
    test::StandInService device;
    std::string nested;
    for (int i = 0; i < 50'000; ++i) nested += "<a>";
    const auto error_of = [&](const std::string& location, bool allow_loopback = true) {
        const auto devices = net::block_on(
            fetch_description(DeviceClient(allow_loopback), location, IpAddress::loopback_v4()));
        return devices ? "" : devices.error().message();
    };
    for (const auto& [answer, error] : std::vector<std::pair<std::string, std::string>>{
             {http_redirect(device.url("/d", "127.0.0.2")), "on another host"},
             {http_redirect("file:///etc/passwd"), "not a plain http address"},
             {http_redirect("/d"), "too many redirects"},
             {http_answer(200, "<root><URLBase>http://127.0.0.2/</URLBase><device/></root>"),
              "on another host"},
             {http_answer(200, "<!DOCTYPE r [<!ENTITY a 'b'>]><r>&a;</r>"), "declarations"},
             {http_answer(200, nested), "nested too deeply"},
             {test::http_endless, "body error"},
             {test::http_silence, "timed out"}}) {
        device.answer("/d", answer);
        EXPECT_THAT(error_of(device.url("/d")), HasSubstr(error));
    }
    device.requests();
    EXPECT_THAT(error_of(device.url("/d", "127.0.0.2")), HasSubstr("is not the device"));
    EXPECT_THAT(error_of(device.url("/d", "me:secret@127.0.0.1")), HasSubstr("not a plain http address"));
    EXPECT_EQ(error_of(device.url("/d", "localhost"), false),
              "refused: localhost resolves outside the local network");
    EXPECT_FALSE(net::block_on(Renderer(DeviceClient(false), device.url("/d"), std::nullopt).play()));
    EXPECT_THAT(device.requests(), testing::IsEmpty());

    device.answer("/d", http_redirect("/e"));
    EXPECT_EQ(
        net::block_on(Renderer(DeviceClient(true), device.url("/d"), std::nullopt).play()).error().message(),
        "Play: HTTP 302");
}

TEST(Description, FindsEmbeddedDevicesAndDropsServicesElsewhere) {
    const auto devices = parse_description(R"(
        <?xml version="1.0"?><d:root xmlns:d="urn:x"><d:URLBase>http://10.0.0.2:81/base/</d:URLBase><d:device>
        <deviceList><device><friendlyName> Tom &amp; Co </friendlyName><serviceList>
          <service><serviceType>urn:x:service:AVTransport:2</serviceType><controlURL>av</controlURL></service>
          <service><serviceType>urn:x:service:RenderingControl:1</serviceType>
                   <controlURL>http://10.0.0.3/</controlURL></service>
        </serviceList></device></deviceList></d:device></d:root>trailing bytes)",
                                           Url::parse("http://10.0.0.2/d.xml").value());
    ASSERT_OK(devices);
    const Device& embedded = devices->at(1);
    EXPECT_EQ(embedded.name, "Tom & Co");
    ASSERT_EQ(embedded.services.size(), 1);
    EXPECT_EQ(embedded.services[0].name(), "AVTransport");
    EXPECT_EQ(embedded.services[0].control_url, "http://10.0.0.2:81/base/av");
}

TEST(Ssdp, OnlyAnswersHaveALocation) {
    EXPECT_EQ(ssdp_location("HTTP/1.1 200 OK\r\nEXT:\r\nlocation:http://a:1/\r\n\r\n"), "http://a:1/");
    EXPECT_FALSE(ssdp_location("NOTIFY * HTTP/1.1\r\nLOCATION: http://a/\r\n\r\n"));
}

TEST(MediaTypes, FollowTheRenderersSpelling) {
    const auto listed = sink_mimes(
        "http-get:*:VIDEO/X-MKV:*, rtsp:*:video/mp2t:*,http-get:*:video/mpeg:a,"
        "http-get:*:video/mpeg:b,,http-get");
    EXPECT_THAT(listed, ElementsAre("VIDEO/X-MKV", "video/mpeg"));
    EXPECT_EQ(choose_dlna_mime(listed, url_extension("http://h/a.MKV?b.mp4"), "video/webm"), "video/x-mkv");
    EXPECT_EQ(choose_dlna_mime({}, "mkv", "video/webm"), "video/x-matroska");
    EXPECT_EQ(choose_dlna_mime({}, "mkv", "VIDEO/MKV"), "VIDEO/MKV");
    EXPECT_EQ(choose_dlna_mime(listed, url_extension("http://h.ts/film"), "a/b"), "a/b");
    EXPECT_EQ(choose_conversion_mime(listed), "video/mpeg");
    EXPECT_EQ(choose_conversion_mime({}), "video/mp2t");
}

TEST(MediaTypes, AnAudioBookIsSound) {
    const std::string served(cast::media_mime_for_extension("Book.M4B"));
    EXPECT_EQ(served, "audio/mp4");
    EXPECT_EQ(choose_dlna_mime(sink_mimes("http-get:*:audio/aac:*"), "m4b", served), "audio/aac");
}

TEST(MediaTypes, AnEndlessListIsCut) {
    std::string sink;
    for (int i = 0; i < 10'000; ++i) sink += fmt::format("http-get:*:a/{}:*,", i);
    EXPECT_EQ(sink_mimes(sink).size(), 1024);
}

TEST(Metadata, SurvivesBothEscapingsAndTimesReadBack) {
    const std::string didl =
        didl_lite({.url = "http://h/?a&b", .mime = "audio/mpeg", .title = "<Tom>\x01 & \"Co\""});
    const SoapAnswer sent{.envelope =
                              parse_xml(soap_envelope({.name = "Set", .arguments = {{"M", didl}}})).value()};
    const XmlElement item = parse_xml(sent.value("M").value()).value().child("item");
    EXPECT_EQ(item.child("title").text, "<Tom> & \"Co\"");
    EXPECT_EQ(item.child("class").text, "object.item.audioItem.musicTrack");
    EXPECT_EQ(item.child("res").text, "http://h/?a&b");

    EXPECT_EQ(upnp_time(3723.9), "1:02:03");
    for (const char* text : {"1:02:03.5", "01:02:03.1/2"}) EXPECT_EQ(parse_upnp_time(text), 3723.5) << text;
    for (const char* text : {"NOT_IMPLEMENTED", "", "1:02", "0:00:01.1/0"})
        EXPECT_FALSE(parse_upnp_time(text)) << text;
}

}  // namespace
}  // namespace qv::dlna
