#include "base/url.h"

#include <chrono>

#include <gmock/gmock.h>

using namespace qv;
using testing::ElementsAre;
using testing::Pair;

namespace {

std::string normal_form(std::string_view text) {
    const auto url = Url::parse(text);
    return url ? url->text() : "";
}

struct Case {
    std::string_view input;
    std::string_view normal;  // "": must be refused
};

// Every normal form must also read as itself.
void expect_normal_forms(std::initializer_list<Case> cases) {
    for (const auto& [input, normal] : cases) {
        EXPECT_EQ(normal_form(input), normal) << "reading " << input;
        EXPECT_EQ(normal_form(normal), normal);
    }
}

}  // namespace

TEST(Url, SchemesAndSlashes) {
    expect_normal_forms({
        {"HTTP://Example.COM", "http://example.com/"},
        {"http:example.com/a", "http://example.com/a"},
        {"http:/example.com/a", "http://example.com/a"},
        {"http:\\\\example.com\\a\\b", "http://example.com/a/b"},
        {"http:////example.com///a", "http://example.com///a"},
        {"  \x01 http://a/ \n", "http://a/"},
        {"ht\ntp://a\t.b/\rc", "http://a.b/c"},
        {"foo+bar-1.2:x", "foo+bar-1.2:x"},
        {"foo:/a\\b/../c", "foo:/c"},
        {"foo://Host\\x/", ""},
        {"foo://Host/\\x", "foo://Host/\\x"},
        {"foo://host", "foo://host"},
        {"foo://host/..", "foo://host/"},
        {"foo:///x", "foo:///x"},
        {"foo:/.//x", "foo:/.//x"},
        {"foo:/a/..//x", "foo:/.//x"},
        {"mailto:A b@C", "mailto:A b@C"},
        {"data:,a b ?q", "data:,a b%20?q"},
        {"data:\x01\xc3\xa4<>", "data:%01%C3%A4<>"},
        {"magnet:?xt=urn:btih:AB&dn=a b", "magnet:?xt=urn:btih:AB&dn=a%20b"},
        {"", ""},
        {"example.com", ""},
        {"//example.com/", ""},
        {"1http://a/", ""},
        {"http", ""},
        {"://a", ""},
    });
}

TEST(Url, LoginsAndPorts) {
    expect_normal_forms({
        {"http://u:p@a/", "http://u:p@a/"},
        {"http://u@a/", "http://u@a/"},
        {"http://u:@a/", "http://u@a/"},
        {"http://:p@a/", "http://:p@a/"},
        {"http://@a/", "http://a/"},
        {"http://:@a/", "http://a/"},
        {"http://u@b@a/", "http://u%40b@a/"},
        {"http://u:p:q@a/", "http://u:p%3Aq@a/"},
        {"http://a;b=c|^[]'@a/", "http://a%3Bb%3Dc%7C%5E%5B%5D'@a/"},
        {"http://evil.com@good.com/", "http://evil.com@good.com/"},
        {"http://good.com\\@evil.com/", "http://good.com/@evil.com/"},
        {"http://good.com#@evil.com/", "http://good.com/#@evil.com/"},
        {"http://good.com?@evil.com/", "http://good.com/?@evil.com/"},
        {"http://u@/x", ""},
        {"http://u:p@", ""},
        {"foo://u@/x", ""},
        {"http://a:80/", "http://a/"},
        {"http://a:443/", "http://a:443/"},
        {"https://a:443", "https://a/"},
        {"wss://a:00443", "wss://a/"},
        {"ftp://a:21/", "ftp://a/"},
        {"foo://a:80/", "foo://a:80/"},
        {"http://a:/", "http://a/"},
        {"http://a:0/", "http://a:0/"},
        {"http://a:65535/", "http://a:65535/"},
        {"http://a:65536/", ""},
        {"http://a:99999999999999999999/", ""},
        {"http://a:+80/", ""},
        {"http://a:-1/", ""},
        {"http://a:8x/", ""},
        {"http://a: 80/", ""},
        {"http://a:1:2/", ""},
        {"http://:80/", ""},
        {"foo://:80/", ""},
    });
}

TEST(Url, HostNames) {
    expect_normal_forms({
        {"http://", ""},
        {"https:///", ""},
        {"http://B\xc3\xbc"
         "cher.example/",
         "http://xn--bcher-kva.example/"},
        {"http://fa\xc3\x9f.de/", "http://xn--fa-hia.de/"},
        {"http://%62%C3%BCcher.de/", "http://xn--bcher-kva.de/"},
        {"http://XN--BCHER-KVA.de/", "http://xn--bcher-kva.de/"},
        {"http://\xef\xbc\xa7\xef\xbd\x8f.com/", "http://go.com/"},  // full-width letters
        {"http://a\xe3\x80\x82"
         "b/",
         "http://a.b/"},  // an ideographic full stop
        {"http://a\xc2\xad"
         "b/",
         "http://ab/"},            // a soft hyphen
        {"http://\xc2\xad/", ""},  // nothing else
        {"http://a\xe2\x80\x8d"
         "b/",
         ""},                       // a joiner that joins nothing
        {"http://a\xd7\x90/", ""},  // left to right and right to left
        {"http://a.\xff/", ""},
        {"http://xn--/", ""},
        {"http://xn--a/", ""},
        {"http://xn--abc-/", ""},
        {"http://a..b/", "http://a..b/"},
        {"http://a.b./", "http://a.b./"},
        {"http://-a-.b--c/", "http://-a-.b--c/"},
        {"http://a_b~!$&'()*+,;=/", "http://a_b~!$&'()*+,;=/"},
        {"http://a%2fb/", ""},
        {"http://a%00b/", ""},
        {"http://a%zzb/", ""},
        {"http://a b/", ""},
        {"http://a<b/", ""},
        {"http://a|b/", ""},
        {"http://a^b/", ""},
        {"http://a\x7f/", ""},
        {"foo://A%2f\xc3\xa4 /", ""},
        {"foo://A%2f\xc3\xa4/", "foo://A%2f%C3%A4/"},
        {"foo://a<b/", ""},
    });
}

TEST(Url, HostAddresses) {
    expect_normal_forms({
        {"http://127.0.0.1/", "http://127.0.0.1/"},
        {"http://127.0.0.1./", "http://127.0.0.1/"},
        {"http://2130706433/", "http://127.0.0.1/"},
        {"http://0x7f.1/", "http://127.0.0.1/"},
        {"http://0X7F000001/", "http://127.0.0.1/"},
        {"http://017700000001/", "http://127.0.0.1/"},
        {"http://127.1/", "http://127.0.0.1/"},
        {"http://192.168.257/", "http://192.168.1.1/"},
        {"http://\xef\xbc\x91.1/", "http://1.0.0.1/"},  // a full-width digit
        {"http://%31.1/", "http://1.0.0.1/"},
        {"http://0x/", "http://0.0.0.0/"},
        {"http://0/", "http://0.0.0.0/"},
        {"http://4294967295/", "http://255.255.255.255/"},
        {"http://4294967296/", ""},
        {"http://99999999999999999999999/", ""},
        {"http://256.0.0.1/", ""},
        {"http://1.2.3.256/", ""},
        {"http://1.2.3.08/", ""},
        {"http://1.2.3.4.5/", ""},
        {"http://1..2/", ""},
        {"http://a.1/", ""},
        {"http://a.0x1/", ""},
        {"http://1.2.3.4a/", "http://1.2.3.4a/"},
        {"http://1.2.3.4../", "http://1.2.3.4../"},
        {"foo://0x7f.1/", "foo://0x7f.1/"},
        {"http://[::1]/", "http://[::1]/"},
        {"http://[0:0:0:0:0:0:0:0]:80/", "http://[::]/"},
        {"http://[1:0:0:2:0:0:0:3]/", "http://[1:0:0:2::3]/"},
        {"http://[1:0:0:2:3:0:0:4]/", "http://[1::2:3:0:0:4]/"},
        {"http://[1:0:2:3:4:5:6:7]/", "http://[1:0:2:3:4:5:6:7]/"},
        {"http://[ABCD::00EF]/", "http://[abcd::ef]/"},
        {"http://[::ffff:1.2.3.4]/", "http://[::ffff:102:304]/"},
        {"http://[1:2:3:4:5:6:7::]/", "http://[1:2:3:4:5:6:7:0]/"},
        {"foo://[::0:1]:80/", "foo://[::1]:80/"},
        {"http://[1:2:3:4:5:6:7:8::]/", ""},
        {"http://[::1:2:3:4:5:6:7:8]/", ""},
        {"http://[1:2:3]/", ""},
        {"http://[1::2::3]/", ""},
        {"http://[:1]/", ""},
        {"http://[::1:]/", ""},
        {"http://[:::]/", ""},
        {"http://[::12345]/", ""},
        {"http://[::g]/", ""},
        {"http://[::1.2.3]/", ""},
        {"http://[::1.2.3.04]/", ""},
        {"http://[::1.2.3.4:5]/", ""},
        {"http://[1:2:3:4:5:6:7:1.2.3.4]/", ""},
        {"http://[fe80::1%25eth0]/", ""},
        {"http://[]/", ""},
        {"http://[::1/", ""},
        {"http://[::1]x/", ""},
        {"http://::1/", ""},
    });
}

TEST(Url, PathsQueriesAndFragments) {
    expect_normal_forms({
        {"http://a/b/./c/../d/.", "http://a/b/d/"},
        {"http://a/b/%2E%2e/%2e/c", "http://a/c"},
        {"http://a/../../b", "http://a/b"},
        {"http://a/b/..", "http://a/"},
        {"http://a/.../b.", "http://a/.../b."},
        {"http://a/%2e%2e%2e", "http://a/%2e%2e%2e"},
        {"http://a//b//../c", "http://a//b/c"},
        {"http://a?b", "http://a/?b"},
        {"http://a#b", "http://a/#b"},
        {"http://a/?", "http://a/?"},
        {"http://a/#", "http://a/#"},
        {"http://a/ \"<>^`{}|'[]%zz%41", "http://a/%20%22%3C%3E%5E%60%7B%7D|'[]%zz%41"},
        {"http://a/? \"<>^`{}|'/?", "http://a/?%20%22%3C%3E^`{}|%27/?"},
        {"foo://a/?'", "foo://a/?'"},
        {"http://a/# \"<>^`{}|'#", "http://a/#%20%22%3C%3E^%60{}|'#"},
        {"http://a/\xff\xe2\x82?\xff", "http://a/%EF%BF%BD%EF%BF%BD?%EF%BF%BD"},
        {"file:///a/../b", "file:///b"},
        {"file:/a", "file:///a"},
        {"file:a", "file:///a"},
        {"file:", "file:///"},
        {"file://localhost/a", "file:///a"},
        {"file://Server/a", "file://server/a"},
        {"file://a:80/", ""},
        {"file:///C|/../a", "file:///C:/a"},
        {"file://c:/a", "file:///c:/a"},
        {"file:////a", "file:////a"},
    });
}

TEST(Url, JoinsReferences) {
    struct Join {
        std::string_view base, reference, joined;
    };
    const std::string_view web = "http://u:p@h:81/a/b/c?q#f";
    for (const auto& [base, reference, joined] : std::initializer_list<Join>{
             {web, "", "http://u:p@h:81/a/b/c?q"},
             {web, "#x", "http://u:p@h:81/a/b/c?q#x"},
             {web, "?x", "http://u:p@h:81/a/b/c?x"},
             {web, "d", "http://u:p@h:81/a/b/d"},
             {web, "d/", "http://u:p@h:81/a/b/d/"},
             {web, ".", "http://u:p@h:81/a/b/"},
             {web, "..", "http://u:p@h:81/a/"},
             {web, "../../../../d", "http://u:p@h:81/d"},
             {web, "%2e%2E/d", "http://u:p@h:81/a/d"},
             {web, "/d", "http://u:p@h:81/d"},
             {web, "\\d", "http://u:p@h:81/d"},
             {web, "//x/d", "http://x/d"},
             {web, "\\/x", "http://x/"},
             {web, "///x", "http://x/"},
             {web, "http:d", "http://u:p@h:81/a/b/d"},
             {web, "http:/d", "http://u:p@h:81/d"},
             {web, "https:d", "https://d/"},
             {web, "foo:d", "foo:d"},
             {web, "a:b", "a:b"},
             {web, "./a:b", "http://u:p@h:81/a/b/a:b"},
             {web, "1:b", "http://u:p@h:81/a/b/1:b"},
             {web, "//", ""},
             {"foo://h/a/b", "//x", "foo://x"},
             {"foo://h/a/b", "\\c", "foo://h/a/\\c"},
             {"foo://h", "c", "foo://h/c"},
             {"foo:/a/b", "..//c", "foo:/.//c"},
             {"mailto:x", "y", ""},
             {"mailto:x?q#f", "#y", "mailto:x?q#y"},
             {"file:///C:/a/b", "/d", "file:///C:/d"},
             {"file:///C:/a/b", "/D:/d", "file:///D:/d"},
             {"file:///C:/a/b", "D|/d", "file:///D:/d"},
             {"file:///C:/a/b", "../../..", "file:///C:/"},
             {"file://h/a/b", "c?d", "file://h/a/c?d"},
             {"file://h/a/b", "//x/c", "file://x/c"},
         }) {
        const auto result = Url::parse(base).value().join(reference);
        EXPECT_EQ(result ? result->text() : "", joined) << reference << " in " << base;
    }
}

TEST(Url, ReturnsItsParts) {
    const Url full = Url::parse("https://us%20er:pa:ss@EXAMPLE.com:8443/a%20b/c?x=1#top").value();
    EXPECT_EQ(full.scheme(), "https");
    EXPECT_EQ(full.user(), "us%20er");
    EXPECT_EQ(full.password(), "pa%3Ass");
    EXPECT_EQ(full.host(), "example.com");
    EXPECT_EQ(full.port(), 8443);
    EXPECT_EQ(full.path(), "/a%20b/c");
    EXPECT_EQ(full.query(), "x=1");
    EXPECT_EQ(full.fragment(), "top");
    EXPECT_EQ(full.origin(), "https://example.com:8443");
    EXPECT_EQ(full.without_fragment().text(), "https://us%20er:pa%3Ass@example.com:8443/a%20b/c?x=1");

    const Url bare = Url::parse("ws://0x7f.1").value();
    EXPECT_EQ(bare.user(), "");
    EXPECT_EQ(bare.password(), "");
    EXPECT_EQ(bare.address(), IpAddress::loopback_v4());
    EXPECT_EQ(bare.port(), std::nullopt);
    EXPECT_EQ(bare.port_or_default(), 80);
    EXPECT_EQ(bare.path(), "/");
    EXPECT_EQ(bare.query(), std::nullopt);
    EXPECT_EQ(bare.fragment(), std::nullopt);

    const Url secret = Url::parse("foo://:p@[::2]?#").value();
    EXPECT_EQ(secret.user(), "");
    EXPECT_EQ(secret.password(), "p");
    EXPECT_EQ(secret.host(), "[::2]");
    EXPECT_EQ(secret.address(), IpAddress::parse("::2"));
    EXPECT_EQ(secret.port_or_default(), std::nullopt);
    EXPECT_EQ(secret.path(), "");
    EXPECT_EQ(secret.query(), "");
    EXPECT_EQ(secret.fragment(), "");
    EXPECT_FALSE(secret.has_opaque_path());

    const Url opaque = Url::parse("mailto:a@b?c").value();
    EXPECT_EQ(opaque.user(), "");
    EXPECT_EQ(opaque.host(), "");
    EXPECT_EQ(opaque.address(), std::nullopt);
    EXPECT_EQ(opaque.path(), "a@b");
    EXPECT_TRUE(opaque.has_opaque_path());
    EXPECT_FALSE(Url::parse("foo:/a").value().has_opaque_path());
    EXPECT_EQ(Url::parse("foo:/.//a").value().path(), "//a");
}

TEST(Url, ComparesOrigins) {
    auto same = [](std::string_view a, std::string_view b) {
        return Url::parse(a).value().same_origin(Url::parse(b).value());
    };
    EXPECT_TRUE(same("http://a/x", "http://u:p@A:80/y?z"));
    EXPECT_FALSE(same("http://a/", "https://a/"));
    EXPECT_FALSE(same("http://a/", "http://a:81/"));
    EXPECT_FALSE(same("http://a/", "http://a./"));
    EXPECT_FALSE(same("file:///a", "file:///a"));
    EXPECT_FALSE(same("foo://a/", "foo://a/"));
}

TEST(Url, ChangesItsQuery) {
    Url url = Url::parse("http://a/b?x=~&y#f").value();
    url.append_query_pairs({{"q", "a b&c=~*\xc3\xa4"}, {"", "'"}});
    EXPECT_EQ(url.text(), "http://a/b?x=~&y&q=a+b%26c%3D%7E*%C3%A4&=%27#f");
    EXPECT_THAT(url.query_pairs(),
                ElementsAre(Pair("x", "~"), Pair("y", ""), Pair("q", "a b&c=~*\xc3\xa4"), Pair("", "'")));
    url.set_query_pairs({{"k", "v"}});
    EXPECT_EQ(url.text(), "http://a/b?k=v#f");
    url.set_query_pairs({});
    EXPECT_EQ(url.text(), "http://a/b#f");
    url.append_query_pairs({{"k", ""}});
    EXPECT_EQ(url.text(), "http://a/b?k=#f");
}

TEST(Url, NamesLocalFiles) {
    auto path = [](std::string_view text) { return Url::parse(text).value().file_path(); };
    EXPECT_EQ(path("file:///a%20b/%C3%A4%FF").value().native(), "/a b/\xc3\xa4\xff");
    EXPECT_EQ(path("file://localhost/a").value(), "/a");
    EXPECT_FALSE(path("file://server/a"));
    EXPECT_FALSE(path("file:///a%00b"));
    EXPECT_FALSE(path("http://a/b"));
}

// Strangers send addresses, so no length may cost more than its share of time.
TEST(Url, StaysQuickWithHostileTexts) {
    const auto start = std::chrono::steady_clock::now();
    for (std::string_view piece : {"a/", "../", "@", ":", "%", "\xc3\xa4", "1.", "["}) {
        std::string text;
        while (text.size() < Url::size_limit / 16) text += piece;
        for (std::string_view prefix : {"http://", "http://a/", "foo:"}) {
            const auto url = Url::parse(std::string(prefix) + text);
            if (url) static_cast<void>(url->join(text));  // only its time counts
        }
    }
    EXPECT_FALSE(Url::parse("http://a/" + std::string(Url::size_limit, 'a')));
    EXPECT_FALSE(Url::parse("http://a/" + std::string(Url::size_limit / 2, ' ') + "b"));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(UrlEncoding, PercentAndForm) {
    EXPECT_EQ(percent_encode("aZ9-._~ /%+\xc3\xa4"), "aZ9-._~%20%2F%25%2B%C3%A4");
    EXPECT_EQ(percent_encode("a/b c~", "/"), "a/b%20c%7E");
    EXPECT_EQ(percent_decode("%41%c3%A4%2%zz%+%"), "A\xc3\xa4%2%zz%+%");
    EXPECT_EQ(form_encode("a b~*-._+&="), "a+b%7E*-._%2B%26%3D");
    EXPECT_THAT(form_decode("a=b=c&&=&+%20=%2B&x&%ff"),
                ElementsAre(Pair("a", "b=c"), Pair("", ""), Pair("  ", "+"), Pair("x", ""),
                            Pair("\xef\xbf\xbd", "")));
}
