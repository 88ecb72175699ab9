// The gate between a public server and a private one, in a network of the test's own.
#include "src/plugins/gate/gate.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <list>

#include "base/digest.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/film_cookies.h"
#include "src/plugins/gate/film_reads.h"
#include "src/plugins/gate/origin_grants.h"
#include "src/plugins/gate/plugin_fetch.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::plugins {
namespace {

using test::http_answer;
using test::StandInService;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

const std::string gif = "GIF89a picture";

struct GateTest : testing::Test {
    GateTest() {
        change([](Record& record) {
            record = {.enabled = true,
                      .approved = "files",
                      .hosts = {"http://*.example.org", "*.example.org"},
                      .user_hosts = true,
                      .permissions = {Permission::net},
                      .source = DevSource{"/nowhere"}};
        });
    }

    void change(const std::function<void(Record&)>& edit) const {
        change_plugins_state(gate->folders, [&](State& state) {
            edit(state.plugins["demo"]);
            return Result<>();
        }).value();
    }
    void grant(const std::string& origin, const std::vector<std::string>& addresses = {}) const {
        grant_origin(gate->folders, "demo", origin, addresses).value();
    }
    std::string open_film() const {
        return gate->registry.add_film("demo", require_net_or_media_hosts(gate->folders, "demo").value());
    }

    std::string ask(const std::string& line, const std::string& headers) const {
        auto client = net::RawPeer::connect(gate->open_gate_listener().value());
        client.send(line + " HTTP/1.1\r\nConnection: close\r\n" + headers + "\r\n");
        return line.starts_with("CONNECT") ? client.read_head() : client.read_to_end();
    }
    std::string ask_proxy(const std::string& token, const std::string& line) const {
        return ask(line, "Host: elsewhere\r\nProxy-Authorization: Basic " + base64("film:" + token) + "\r\n");
    }
    std::string ask_picture(const std::string& address) const {
        return ask(fmt::format("GET /p/{}/{}", gate->registry.picture_token("demo"), percent_encode(address)),
                   fmt::format("Host: 127.0.0.1:{}\r\n", gate->open_gate_listener().value()));
    }
    Result<Json> fetch(const std::string& address, std::string_view options = "{}") const {
        return plugin_fetch(*gate, {"demo#files"}, address, parse_json(options).value());
    }
    Result<RemoteFilmReader> open_reader(const std::string& address) const {
        const Film film{"demo", "plugin://demo/1", address, {{"X-Key", "secret"}}};
        return open_remote_film_reader(
            std::make_shared<RemoteFilmState>(std::bind_front(read_remote_film, gate, film),
                                              net::time_after(std::chrono::minutes(1)), 1 << 30),
            address);
    }
    std::vector<std::string> refusals() const { return gate->registry.take_refusals("demo"); }

    test::TemporaryFolder folder;
    std::shared_ptr<Gate> gate = std::make_shared<Gate>(plugin_folders(folder.path()),
                                                        std::make_shared<host::Partitions>(folder.path()));
};

// Redirects to the address in the query, else shows a picture.
net::Task<Result<net::HttpAnswer>> serve(std::shared_ptr<std::atomic<int>> heard,
                                         net::IncomingRequest request) {
    ++*heard;
    net::HttpAnswer answer;
    answer.body = gif;
    answer.headers.add("connection", "close");
    if (const std::size_t mark = request.target.find('?'); mark != std::string::npos) {
        answer.status = 302;
        answer.headers.add("location", percent_decode(request.target.substr(mark + 1)));
    }
    co_return answer;
}

TEST_F(GateTest, NoWayLeadsRoundItToTheHomeNetwork) {
    RUN_IN_OWN_NETWORK();
    const auto set_hosts = [&](const std::string& moving) {
        std::ofstream(folder.path() / "hosts")
            << "93.184.216.34 www.example.org\n127.0.0.1 localhost loop.example.org\n"
               "10.0.0.5 home.example.org nas.test\n::ffff:10.0.0.5 mapped.example.org\n"
               "::1 six.example.org\n0.0.0.0 zero.example.org\n"
            << moving << " moving.example.org\n";
    };
    set_hosts("93.184.216.34");
    test::configure_network(
        "ip addr add 93.184.216.34/32 dev lo; ip addr add 10.0.0.5/32 dev lo; mount --bind " +
        (folder.path() / "hosts").native() + " /etc/hosts");
    const auto heard_in_public = std::make_shared<std::atomic<int>>(0);
    const auto heard_at_home = std::make_shared<std::atomic<int>>(0);
    std::list<net::HttpServer> servers;
    for (const std::string host : {"93.184.216.34", "10.0.0.5", "127.0.0.1", "[::1]"}) {
        for (const char* port : {":80", ":443"}) {
            auto listener = net::TcpListener::bind(Endpoint::parse(host + port).value());
            if (!listener && host == "[::1]") continue;  // a kernel without IPv6
            servers.emplace_back(
                std::move(listener).value(),
                std::bind_front(serve, host.starts_with("93.") ? heard_in_public : heard_at_home));
        }
    }
    const std::string token = open_film();
    EXPECT_THAT(ask_proxy(token, "GET http://moving.example.org/"), EndsWith(gif));
    EXPECT_THAT(ask_proxy(token, "CONNECT moving.example.org:443"), StartsWith("HTTP/1.1 200"));
    EXPECT_THAT(ask_picture("http://www.example.org/?http://www.example.org/b"), EndsWith(gif));
    EXPECT_EQ(fetch("http://www.example.org/?/b").value().find("text")->text(), gif);
    EXPECT_EQ(*heard_in_public, 5);

    for (const std::string host : {"127.0.0.1",
                                   "127.1",
                                   "0x7f.1",
                                   "2130706433",
                                   "0177.0.0.1",
                                   "0.0.0.0",
                                   "10.0.0.5",
                                   "167772165",
                                   "[::1]",
                                   "[::]",
                                   "[::ffff:10.0.0.5]",
                                   "[::ffff:7f00:1]",
                                   "localhost",
                                   "LOCALHOST.",
                                   "nas.test",
                                   "www.example.org@10.0.0.5",
                                   "10.0.0.5\\.example.org",
                                   "10.0.0.5#.example.org",
                                   "loop.example.org",
                                   "home.example.org",
                                   "mapped.example.org",
                                   "six.example.org",
                                   "zero.example.org"}) {
        SCOPED_TRACE(host);
        const std::string address = "http://" + host + "/";
        const std::string detour = "http://www.example.org/?" + percent_encode(address);
        EXPECT_THAT(ask_proxy(token, "GET " + address), StartsWith("HTTP/1.1 403"));
        EXPECT_THAT(ask_proxy(token, "CONNECT " + host + ":443"), StartsWith("HTTP/1.1 403"));
        for (const std::string& way : {address, detour}) {
            EXPECT_THAT(ask_picture(way), StartsWith("HTTP/1.1 403"));
            EXPECT_FALSE(fetch(way));
            EXPECT_FALSE(open_reader(way));
        }
    }
    set_hosts("10.0.0.5");
    EXPECT_THAT(ask_proxy(token, "CONNECT moving.example.org:443"), StartsWith("HTTP/1.1 403"));
    ask_proxy(token,
              "GET http://moving.example.org/");  // refused, or sent to the public address it remembers

    grant("http://nas.test");
    EXPECT_EQ(test::failure_of(fetch("http://nas.test/")),
              "nas.test:80 leads to an address this plugin may not reach");
    EXPECT_THAT(net::block_on(resolve_private_addresses("http://nas.test")).value(), ElementsAre("10.0.0.5"));
    grant("http://nas.test", {"10.0.0.5"});
    EXPECT_THAT(ask_proxy(token, "GET http://nas.test/"),
                EndsWith("a film has to be opened again: nas.test:80 was added to the plugin since"));
    const std::string stale = open_film();
    gate->forget_plugin("demo");
    EXPECT_THAT(ask_proxy(stale, "GET http://nas.test/"), StartsWith("HTTP/1.1 407"));
    EXPECT_THAT(refusals(), testing::IsEmpty());
    EXPECT_EQ(*heard_at_home, 0);

    EXPECT_THAT(ask_proxy(open_film(), "GET http://nas.test/"), EndsWith(gif));
    EXPECT_EQ(*heard_at_home, 1);
}

TEST_F(GateTest, TheProxyPassesOnWhatIsGrantedNowAndNeverReachesItself) {
    StandInService server;
    server.answer("/film", http_answer(206, "part", "Content-Range: bytes 0-3/9\r\n"));
    const std::string own = fmt::format("http://127.0.0.1:{}", gate->open_gate_listener().value());
    grant(server.url());
    grant(own);
    const std::string token = open_film();
    const std::string line = "GET " + server.url("/film?key=secret");

    EXPECT_THAT(ask(line, "Host: x\r\n"), HasSubstr("proxy-authenticate: Basic realm=\"film\""));
    EXPECT_THAT(ask_proxy(token, "DELETE " + server.url("/film")), StartsWith("HTTP/1.1 405"));
    EXPECT_THAT(ask_proxy(token, line),
                AllOf(StartsWith("HTTP/1.1 206"), HasSubstr("bytes 0-3/9"), EndsWith("part")));
    EXPECT_THAT(ask_proxy(token, "HEAD " + server.url("/film")), HasSubstr("content-length: 4\r\n"));
    EXPECT_THAT(server.requests(),
                testing::Each(AllOf(HasSubstr("Host: 127.0.0.1"), Not(HasSubstr("Basic")))));
    EXPECT_THAT(ask_proxy(token, "GET " + own + "/p/"), StartsWith("HTTP/1.1 403"));
    refusals();

    revoke_origin(gate->folders, "demo", server.url()).value();
    ask_proxy(token, line);
    ask_proxy(token, line);
    change([](Record& record) { record.enabled = false; });
    ask_proxy(token, line);
    EXPECT_THAT(
        refusals(),
        ElementsAre(fmt::format("a film was not opened: 127.0.0.1:{} is not an address this plugin may reach",
                                server.port()),
                    "a film was not opened: the plugin demo is not on"));
    EXPECT_THAT(server.requests(), testing::IsEmpty());

    for (int newer = 0; newer < 64; ++newer) gate->registry.add_film("other", {});
    EXPECT_THAT(ask_proxy(token, line), StartsWith("HTTP/1.1 407"));
}

TEST_F(GateTest, APinnedOriginIsPlayedAsPlainHttp) {
    StandInService server(test::Scheme::https);
    server.answer("/film", http_answer(200, "film"));
    server.answer("/moved", test::http_redirect("/film"));
    const std::string place = fmt::format("127.0.0.1:{}", server.port());
    const auto pin = [&](const std::string& digits) {
        return pin_origin(gate->folders, "demo", server.url(), digits);
    };
    EXPECT_EQ(test::failure_of(pin(server.certificate_digest())),
              "a certificate is accepted only for an address the viewer granted");
    grant(server.url());
    EXPECT_FALSE(fetch(server.url("/film")));
    ASSERT_TRUE(pin(server.certificate_digest()));
    EXPECT_TRUE(fetch(server.url("/film")));

    const std::string token = open_film();
    EXPECT_THAT(ask_proxy(token, "GET http://" + place + "/moved"),
                HasSubstr("location: http://" + place + "/film\r\n"));
    EXPECT_THAT(ask_proxy(token, "GET http://" + place + "/film"), EndsWith("film"));
    EXPECT_THAT(ask_proxy(token, "CONNECT " + place), EndsWith("\r\n\r\n"));
    ASSERT_TRUE(pin(std::string(64, 'A')));
    EXPECT_THAT(ask_proxy(token, "GET http://" + place + "/film"), StartsWith("HTTP/1.1 502"));
    revoke_origin(gate->folders, "demo", server.url()).value();
    ask_proxy(token, "GET http://" + place + "/film");
    EXPECT_THAT(refusals(),
                ElementsAre(EndsWith("through the player, not directly"),
                            HasSubstr("not the one the viewer accepted"), EndsWith("was taken back")));
}

TEST_F(GateTest, GrantsAreCheckedAndBounded) {
    const auto try_grant = [&](const std::string& origin, const std::vector<std::string>& addresses) {
        return test::failure_of(grant_origin(gate->folders, "demo", origin, addresses));
    };
    EXPECT_EQ(try_grant("http://10.0.0.1", {"10.0.0.2"}), "an address in digits leads to no other");
    EXPECT_EQ(try_grant("http://nas", {"8.8.8.8"}), "8.8.8.8 is a public address");
    EXPECT_EQ(try_grant("http://nas", {"nas"}), "nas is not an address in digits");
    grant("https://NAS/x", {"10.0.0.1", "10.0.0.2"});
    ASSERT_TRUE(pin_origin(gate->folders, "demo", "https://10.0.0.2", std::string(64, 'a')));
    grant("https://nas:443", {"10.0.0.1", " [fd00::1] ", "::ffff:10.0.0.3", "10.0.0.4"});
    const PluginReach reach = find_installed_plugin(gate->folders, "demo").value();
    EXPECT_THAT(reach.origins, ElementsAre("https://nas:443", "https://10.0.0.1:443", "https://[fd00::1]:443",
                                           "https://10.0.0.3:443", "https://10.0.0.4:443"));
    EXPECT_TRUE(reach.pins.empty());
    for (int port = 1; port < 8; ++port) grant(fmt::format("http://nas:{}", port));
    EXPECT_EQ(try_grant("http://ninth", {}), "no more than 8 addresses for a plugin");
    EXPECT_EQ(try_grant("https://nas", {}), "(no failure)");
}

TEST_F(GateTest, PicturesAreRealOnesAndCachedBehindTheReach) {
    StandInService server;
    server.answer("/a", http_answer(200, gif, "Content-Type: text/html\r\n"));
    server.answer("/page", http_answer(200, "<svg/>", "Content-Type: image/png\r\n"));
    grant(server.url());
    for (int time = 0; time < 2; ++time) {
        EXPECT_THAT(ask_picture(server.url("/a")),
                    AllOf(HasSubstr("image/gif"), HasSubstr("nosniff"), EndsWith(gif)));
    }
    EXPECT_THAT(server.request_lines(), ElementsAre("GET /a"));
    EXPECT_THAT(ask_picture(server.url("/page")), StartsWith("HTTP/1.1 502"));
    const std::string line =
        "GET /p/" + gate->registry.picture_token("demo") + "/" + percent_encode(server.url("/a"));
    EXPECT_THAT(ask(line, "Host: rebound.example\r\n"), StartsWith("HTTP/1.1 403"));
    revoke_origin(gate->folders, "demo", server.url()).value();
    EXPECT_THAT(ask_picture(server.url("/a")), StartsWith("HTTP/1.1 403"));
    gate->forget_plugin("demo");
    EXPECT_THAT(ask(line, fmt::format("Host: 127.0.0.1:{}\r\n", gate->open_gate_listener().value())),
                StartsWith("HTTP/1.1 404"));
}

TEST_F(GateTest, SecretsDoNotFollowARedirectToAnotherOrigin) {
    StandInService first, second;
    first.answer("/", test::http_redirect(second.url("/")));
    second.answer("/", http_answer(200, "done"));
    grant(first.url());
    grant(second.url());
    ASSERT_TRUE(fetch(first.url("/"), R"({"method": "post", "body": "b", "headers":
                                          {"Authorization": "secret", "Cookie": "forged", "Host": "forged"}})"));
    ASSERT_TRUE(open_reader(first.url("/")));
    EXPECT_THAT(first.requests(),
                ElementsAre(AllOf(StartsWith("POST"), HasSubstr("secret"), Not(HasSubstr("forged"))),
                            HasSubstr("X-Key: secret")));
    EXPECT_THAT(second.requests(),
                ElementsAre(AllOf(StartsWith("GET"), Not(HasSubstr("secret"))),
                            AllOf(HasSubstr("Range: bytes=0-"), Not(HasSubstr("secret")))));

    change([&](Record& record) {
        record.origins.clear();
        record.media_hosts = {second.url()};
    });
    EXPECT_TRUE(open_reader(second.url("/")));
    EXPECT_THAT(test::failure_of(fetch(second.url("/"))),
                EndsWith("is not an address this plugin may reach"));
}

// With work that grows with the square of their number, this takes many minutes.
TEST_F(GateTest, AFloodOfHeadersIsRefused) {
    StandInService server;
    grant(server.url());
    std::string headers = R"("first": "")";
    for (int number = 0; number < 300'000; ++number) headers += fmt::format(R"(, "h{}": "")", number);
    EXPECT_EQ(test::failure_of(fetch(server.url("/"), R"({"headers": {)" + headers + "}}")),
              "a request has at most 100 headers");
    EXPECT_EQ(end_to_end_headers({{"Connection", "a, H1 "}, {"h1", "gone"}, {"h2", "kept"}}).size(), 1U);
}

TEST_F(GateTest, AFilmMustStayTheSameWhileItIsRead) {
    StandInService server;
    grant(server.url());
    const auto part = [](std::string_view range, std::string_view tag) {
        return http_answer(206, "1234", fmt::format("Content-Range: bytes {}\r\nETag: {}\r\n", range, tag));
    };
    for (const auto& [second, error] : std::vector<std::pair<std::string, std::string>>{
             {part("4-7/8", "a"), "(no failure)"},
             {part("4-7/8", "b"), "the film changed while it was read"},
             {part("4-7/9", "a"), "the film changed while it was read"},
             {part("0-3/8", "a"), "the server stopped giving parts"},
             {http_answer(200, "12341234"), "the server stopped giving parts"}}) {
        server.answer("/", part("0-3/8", "a"));
        const auto stream = open_remote_stream(open_reader(server.url("/")).value(), server.url("/"));
        server.answer("/", second);
        Bytes buffer(16);
        EXPECT_EQ(test::failure_of(stream->read_at(4, buffer)), error);
        EXPECT_FALSE(stream->open_nested("file:///etc/passwd"));
    }
}

TEST_F(GateTest, FilmCookiesAreThoseThatCannotLeak) {
    const Url site = Url::parse("https://www.example.org/").value();
    gate->partitions
        ->keep({"demo"}, site,
               {"own=1", "wide=2; Domain=example.org", "safe=3; Domain=example.org; Secure", "Path=4",
                "odd=a b"},
               [] { return true; })
        .value();
    const auto values = [&](const std::vector<std::string>& others) {
        const Json answer = film_cookies(*gate, "demo", site.text(), others).value();
        return write_json(answer.is_null() ? answer : *answer.find("values"));
    };
    EXPECT_EQ(values({"https://outside.test/"}), R"(["own=1","safe=3","wide=2"])");
    EXPECT_EQ(values({"http://cdn.example.org/"}), R"(["own=1","wide=2"])");
    // Quadratic work would take many minutes.
    std::vector<std::string> many;
    for (int number = 0; number < 100'000; ++number)
        many.push_back(fmt::format("https://{}x.example.org/", number));
    EXPECT_EQ(values(many), R"(["own=1","safe=3","wide=2"])");
    change([](Record& record) { record.media_hosts = {"badexample.org", "*.www.example.org"}; });
    EXPECT_EQ(values({}), R"(["own=1"])");
    EXPECT_EQ(film_cookies(*gate, "demo", site.text(), {}).value().find("file")->text(),
              "hex://" + hex("www.example.org\tFALSE\t/\tFALSE\t0\town\t1\n"));
    change([](Record& record) { record.hosts = {"www.example.org"}; });
    EXPECT_EQ(values({}), "null");
    EXPECT_FALSE(film_cookies(*gate, "demo", "https://outside.test/", {}));
}

}  // namespace
}  // namespace qv::plugins
