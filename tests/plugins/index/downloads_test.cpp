#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include "net/cancel.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "src/plugins/commands/plugin_module.h"
#include "src/plugins/disk/developer_folders.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/index/catalog_card.h"
#include "tests/support/eventually.h"
#include "tests/support/plugin_package.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;
using test::failure_of;
using test::http_answer;
using test::http_redirect;
using testing::ElementsAre;
using testing::HasSubstr;

class SigningKey {
public:
    std::string public_key() const {
        Ed25519Key key;
        std::size_t size = key.size();
        EVP_PKEY_get_raw_public_key(key_.get(), key.data(), &size);
        return hex(key);
    }
    std::string sign(ByteView message) const {
        const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                              &EVP_MD_CTX_free);
        std::array<std::uint8_t, 64> signature;
        std::size_t size = signature.size();
        EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get());
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size());
        return hex(signature);
    }

private:
    std::shared_ptr<EVP_PKEY> key_{EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), &EVP_PKEY_free};
};

std::string kind(std::string_view name, std::string_view fields = "") {
    return fmt::format(R"(plugin-failure:{{"kind":"{}"{}}})", name, fields);
}

// One stand-in plays the catalogue, GitHub and every other site.
struct PluginDownloads : testing::Test {
    PluginDownloads() {
        services.plugin_index_url = site.url("/plugins/index.json");
        services.plugin_index_keys = {key.public_key()};
        services.github_api_host = services.github_web_host = fmt::format("127.0.0.1:{}", site.port());
        services.github_content_domain = "content.invalid";
        services.is_public = [](const IpAddress& address) { return address == IpAddress::loopback_v4(); };
        services.check_certificate = site.certificate_rule();
        site.answer("/demo", http_answer(200, archive));
        restart();
    }
    void restart() {
        module = std::make_shared<PluginModule>(PluginSettings{home.path(), home / "cache", services});
    }

    void publish_text(const std::string& index) {
        site.answer("/plugins/index.json", http_answer(200, index));
        site.answer("/plugins/index.json.sig",
                    http_answer(200, key.sign("Quorvane2 plugin index v1\n" + index) + "\n"));
    }
    void publish(int sequence, const JsonObject& changes = {}) {
        JsonObject entry{
            {"id", "demo"}, {"version", "1.0.0"}, {"package", url}, {"size", archive.size()}, {"hash", hash}};
        for (const JsonMember& change : changes) entry.set(change.key, change.value);
        publish_text(
            write_json(JsonObject{{"format", 1}, {"sequence", sequence}, {"plugins", JsonArray{entry}}}));
    }
    Result<DownloadResult> fetch(FetchRequest request) {
        return net::block_on(module->downloads->download_plugin_package(std::move(request)));
    }
    std::string card(const std::string& id = "demo") {
        const auto built = net::block_on(build_catalog_card(module->catalog, id));
        return built ? write_json(*built) : describe_fetch_failure(built.error());
    }
    Result<PluginListEntry> install(const DownloadResult& fetched) {
        return module->downloads->install(fetched.ticket, {.digest = fetched.plugin.hash, .enable = true});
    }
    std::size_t packages_on_disk() {
        return static_cast<std::size_t>(std::ranges::count_if(
            fs::recursive_directory_iterator(home / "cache"),
            [](const fs::directory_entry& entry) { return entry.path().extension() == ".qvplugin"; }));
    }

    test::TemporaryFolder home;
    test::StandInService site{test::Scheme::https};
    SigningKey key;
    home::Services services;
    std::shared_ptr<PluginModule> module;
    const test::PluginFiles files = test::plugin_files("demo");
    const std::string archive = test::zip_of(files);
    const std::string hash = "sha256:" + files_digest_hex(files);
    const std::string url = site.url("/demo");
};

TEST_F(PluginDownloads, OnlyTheLastTicketInstallsAndOnlyOnce) {
    const DownloadResult unlisted = fetch(LinkRequest{url, hash}).value();
    EXPECT_FALSE(unlisted.catalog);
    publish(1);
    EXPECT_TRUE(fetch(LinkRequest{url, hash}).value().catalog);
    const DownloadResult listed = fetch(CatalogRequest{"demo", hash, url}).value();
    EXPECT_EQ(packages_on_disk(), 1u);

    EXPECT_EQ(failure_of(install(unlisted)), kind("gone"));
    EXPECT_EQ(std::get<CatalogSource>(install(listed).value().record.source.value()).url, url);
    EXPECT_EQ(failure_of(install(listed)), kind("gone"));
    EXPECT_EQ(packages_on_disk(), 0u);

    const DownloadResult again = fetch(LinkRequest{url, hash}).value();
    ASSERT_OK(disable_plugin(module->folders, "demo"));
    EXPECT_EQ(failure_of(install(again)), kind("changed", R"(,"id":"demo")"));
}

TEST_F(PluginDownloads, WhatBreaksARuleOrAPromiseIsRefusedByKind) {
    site.answer("/loop", http_redirect("loop"));
    site.answer("/nowhere", http_answer(304));
    site.answer("/plain", http_redirect("http://127.0.0.1/"));
    site.answer("/inward", http_redirect("https://[::ffff:10.0.0.1]/"));
    site.answer("/endless", test::http_endless);
    site.answer("/text", http_answer(200, "no archive"));
    const std::string host = R"(,"host":"127.0.0.1")";
    const std::pair<LinkRequest, std::string> cases[] = {
        {{url, hash.substr(7)}, kind("noHash")},
        {{url, "sha256:" + hex(sha256(archive))}, kind("mismatch")},
        {{site.url("/text"), hash}, kind("mismatch")},
        {{"demo", hash}, kind("badAddress")},
        {{"https://me@127.0.0.1/", hash}, kind("credentials")},
        {{site.url("/plain"), hash}, kind("notHttps")},
        {{site.url("/inward"), hash}, kind("privateAddress", R"(,"host":"[::ffff:a00:1]")")},
        {{site.url("/loop"), hash}, kind("badRedirect", host)},
        {{site.url("/nowhere"), hash}, kind("badRedirect", host)},
        {{site.url("/missing"), hash}, kind("refused", host + R"(,"status":404)")},
        {{site.url("/endless"), hash}, kind("tooLarge", host + R"(,"mib":16)")},
        {{"https://127.0.0.1:1/", hash}, kind("unreachable", host)},
    };
    for (const auto& [link, failure] : cases) EXPECT_EQ(failure_of(fetch(link)), failure) << link.url;
    EXPECT_EQ(std::ranges::count(site.request_lines(), "GET /loop"), 6);

    const JsonObject lies[] = {
        {{"size", archive.size() - 1}}, {{"size", archive.size() + 1}}, {{"id", "other"}}};
    for (const JsonObject& lie : lies) {
        publish(1, lie);
        restart();
        const std::string id = lie.find("id") != nullptr ? "other" : "demo";
        EXPECT_EQ(failure_of(fetch(CatalogRequest{id, hash, url})), kind("catalogMismatch"));
    }
    EXPECT_EQ(failure_of(fetch(CatalogRequest{"other", hash, url + "?"})),
              kind("catalogChanged", R"(,"id":"other")"));

    for (const auto& [name, content] : files) ASSERT_OK(write_file_atomically(home / "work" / name, content));
    ASSERT_OK(link_developer_folder(module->folders, home / "work"));
    EXPECT_EQ(failure_of(fetch(LinkRequest{url, hash})), kind("devFolder", R"(,"id":"demo")"));
    EXPECT_EQ(packages_on_disk(), 0u);

    services.is_public = is_public_address;
    restart();
    site.requests();
    EXPECT_EQ(failure_of(fetch(LinkRequest{site.url("/demo", "localhost"), hash})),
              kind("privateAddress", R"(,"host":"localhost")"));
    EXPECT_THAT(site.requests(), ElementsAre());
}

TEST_F(PluginDownloads, ADownloadOrAnInstallKeepsOtherDownloadsOut) {
    site.answer("/silent", test::http_silence);
    const net::CancelToken token;
    net::spawn(net::run_under(
        token, module->downloads->download_plugin_package(LinkRequest{site.url("/silent"), hash})));
    EXPECT_TRUE(test::eventually([&] { return !site.requests().empty(); }));
    EXPECT_EQ(failure_of(fetch(LinkRequest{url, hash})), kind("busy"));
    EXPECT_EQ(failure_of(fetch(LinkRequest{url, hash})), kind("busy"));
    token.cancel();
    EXPECT_TRUE(test::eventually([&] { return fetch(LinkRequest{url, hash}).has_value(); }));

    // The cookies are cleared in the middle of an install.
    std::string meanwhile;
    PluginSettings settings{home.path(), home / "cache", services};
    settings.partitions.clear = [&](const std::string&) {
        meanwhile = failure_of(fetch(LinkRequest{url, hash}));
        return Result<>();
    };
    module = std::make_shared<PluginModule>(settings);
    ASSERT_OK(install(fetch(LinkRequest{url, hash}).value()));
    EXPECT_EQ(meanwhile, kind("busy"));
}

TEST_F(PluginDownloads, ASilentServerIsGivenUpAfterNinetySeconds) {
    site.answer("/demo", test::http_silence);
    site.answer("/plugins/index.json", test::http_silence);
    const net::TestRuntime runtime;
    const auto start = net::now();
    const auto seconds = [&] { return (net::now() - start) / std::chrono::seconds(1); };
    EXPECT_THAT(failure_of(fetch(LinkRequest{url, hash})), HasSubstr(R"("kind":"slow")"));
    EXPECT_EQ(seconds(), 90);
    EXPECT_EQ(card(), kind("catalogUnavailable"));
    EXPECT_EQ(seconds(), 180);
}

TEST_F(PluginDownloads, OnlyTheBodyOfTheFileCountsAgainstItsLimit) {
    const std::string page(5000, ' ');
    site.answer("/moved", http_answer(302, page, "Location: /demo\r\n"));
    publish(1, {{"package", site.url("/moved")}});
    ASSERT_OK(fetch(CatalogRequest{"demo", hash, site.url("/moved")}));
    site.answer("/plugins/index.json.sig", http_answer(500, page));
    restart();
    EXPECT_EQ(card(), kind("catalogUnavailable"));

    site.answer("/endless", test::http_endless);
    publish(1, {{"package", site.url("/endless")}, {"size", 0}});
    EXPECT_EQ(failure_of(fetch(CatalogRequest{"demo", hash, site.url("/endless")})), kind("catalogMismatch"));
}

TEST_F(PluginDownloads, TheSwitchesReplaceTheAddressAndTheKeysUnlessBlank) {
    publish(1);
    const auto card_with = [&](const std::string& address, const std::string& keys) {
        const test::TemporaryVariable address_switch("QVUI_PLUGIN_INDEX_URL", address);
        const test::TemporaryVariable keys_switch("QVUI_PLUGIN_INDEX_KEY", keys);
        restart();
        return card();
    };
    EXPECT_THAT(card_with(" ", "\n"), HasSubstr(hash));
    EXPECT_EQ(card_with("http://127.0.0.1/", ""), kind("catalogUnavailable"));
    for (const std::string& keys : {SigningKey().public_key(), std::string("# none"), std::string("bad")}) {
        EXPECT_EQ(card_with("", keys), kind("catalogUnverified")) << keys;
    }
    const std::string address = std::exchange(services.plugin_index_url, "");
    services.plugin_index_keys.clear();
    site.requests();
    EXPECT_THAT(card_with(address + "?v=1", "# ours\n" + key.public_key()), HasSubstr(hash));
    EXPECT_THAT(site.request_lines(),
                ElementsAre("GET /plugins/index.json?v=1", "GET /plugins/index.json.sig?v=1"));
}

TEST_F(PluginDownloads, TheSweepSparesPlayersThatLive) {
    ASSERT_OK(write_file_atomically(home / "cache/plugin-downloads/ended/old.qvplugin", ""));
    ASSERT_OK(write_file_atomically(home / "cache/plugin-downloads/stray.qvplugin", ""));
    const DownloadResult fetched = fetch(LinkRequest{url, hash}).value();
    const auto first_player = module;
    restart();
    ASSERT_OK(fetch(LinkRequest{url, hash}));
    EXPECT_EQ(packages_on_disk(), 2u);
    ASSERT_OK(first_player->downloads->install(fetched.ticket, {.digest = fetched.plugin.hash}));
}

TEST_F(PluginDownloads, TheIndexIsBelievedOnlyWhenSignedAndNotOlder) {
    const auto after_restart = [&] { return restart(), card(); };
    EXPECT_EQ(card(), kind("catalogUnavailable"));
    publish(5);
    EXPECT_THAT(card(), HasSubstr(hash));
    EXPECT_EQ(platform::read_file(home / "plugin-index.seq"), "5 " + key.public_key());
    site.requests();
    EXPECT_EQ(card("Demo"), kind("notListed", R"(,"id":"Demo")"));
    EXPECT_THAT(site.requests(), ElementsAre());

    ASSERT_OK(platform::replace_file(home / "plugin-index.seq", "6"));  // by another player
    EXPECT_EQ(card(), kind("catalogUnverified"));
    publish(6);
    EXPECT_THAT(card(), HasSubstr(hash));

    key = SigningKey();
    publish(7);
    EXPECT_EQ(after_restart(), kind("catalogUnverified"));
    services.plugin_index_keys = {key.public_key()};
    publish(1);  // the old key's sequence binds no more
    EXPECT_THAT(after_restart(), HasSubstr(hash));

    publish_text(R"({"format": 2})");
    EXPECT_EQ(after_restart(), kind("catalogOutdated"));
    site.answer("/plugins/index.json.sig", http_answer(404));
    EXPECT_EQ(after_restart(), kind("catalogUnverified"));
    site.answer("/plugins/index.json", http_redirect(site.url("/elsewhere", "localhost")));
    site.requests();
    EXPECT_EQ(after_restart(), kind("catalogUnavailable"));
    EXPECT_THAT(site.request_lines(), ElementsAre("GET /plugins/index.json"));

    publish(9);
    services.plugin_index_keys.clear();
    EXPECT_EQ(after_restart(), kind("catalogUnverified"));
    services.plugin_index_url.clear();
    EXPECT_EQ(after_restart(), kind("catalogUnavailable"));
    ASSERT_OK(fetch(LinkRequest{url, hash}));
}

TEST_F(PluginDownloads, AnIndexServesForTenMinutesAndNoLongerWhenTheSiteIsDown) {
    platform::AgeClock::time_point time;
    const auto catalog = std::make_shared<PluginCatalog>(module->fetcher, home.path(), [&] { return time; });
    const auto is_listed = [&] { return net::block_on(catalog->find_catalog_entry("demo")).has_value(); };
    publish(1);
    EXPECT_TRUE(is_listed());
    site.answer("/plugins/index.json", http_answer(503));
    time += std::chrono::seconds(599);
    EXPECT_TRUE(is_listed());
    time += std::chrono::seconds(1);
    EXPECT_FALSE(is_listed());
}

TEST_F(PluginDownloads, ACardShowsOnlyPicturesThatTheIndexVouchesFor) {
    const std::string webp = "RIFF1234WEBPdata";
    site.answer("/plugins/a.webp", http_answer(200, webp));
    site.answer("/a.webp", http_answer(200, webp));
    const auto picture = [](std::string_view path, std::string_view bytes) {
        return JsonObject{{"path", path}, {"hash", "sha256:" + hex(sha256(bytes))}};
    };
    publish(1,
            {{"avatar", picture("a.webp", webp)}, {"icon", picture("a.webp", webp)}, {"accent", "#AABBCC"}});
    EXPECT_EQ(
        card(),
        fmt::format(R"({{"id":"demo","version":"1.0.0","package":"{}","hash":"{}","name":"","names":{{}},)"
                    R"("description":{{}},"author":null,"glyph":null,"icon":null,"accent":"#aabbcc",)"
                    R"("category":null,"hosts":[],"userHosts":false,"mediaHosts":[],)"
                    R"("avatar":{{"mime":"image/webp","data":"{}"}}}})",
                    url, hash, base64(webp)));
    for (const JsonObject& avatar :
         {picture("a.webp", "other"), picture("/a.webp", webp), picture("%2e%2e/a.webp", webp)}) {
        publish(1, {{"avatar", avatar}});
        restart();
        EXPECT_THAT(card(), HasSubstr(R"("avatar":null)"));
    }
}

TEST_F(PluginDownloads, GitHubsNewestStableReleaseWithAPackageIsTaken) {
    const auto asset = [&](const std::string& address, Json digest = {}) {
        return JsonObject{{"name", "Demo.QVPLUGIN"},
                          {"size", archive.size()},
                          {"browser_download_url", address},
                          {"digest", digest}};
    };
    const auto release = [](JsonArray assets, std::string_view flag = "stable") {
        return JsonObject{{std::string(flag), true}, {"assets", std::move(assets)}};
    };
    const auto fetch_from = [&](JsonArray releases) {
        site.answer("/repos/me/demo/releases", http_answer(200, write_json(std::move(releases))));
        const auto fetched = fetch(GitHubRequest{"me/demo"});
        return fetched ? fetched->url : failure_of(fetched);
    };
    const std::string repository = R"(,"repository":"me/demo")";
    const JsonObject early = release({asset(url + "?early")}, "prerelease");
    EXPECT_EQ(fetch_from({early, release({}), release({asset(url, "sha256:" + hex(sha256(archive)))})}), url);
    EXPECT_EQ(fetch_from({release({asset(url)}, "draft"), early}), url + "?early");
    EXPECT_EQ(fetch_from({}), kind("noRelease", repository));
    EXPECT_EQ(fetch_from({release({asset(url), asset(url)})}), kind("manyPackages", repository));
    EXPECT_EQ(fetch_from({release({asset(url, hash)})}), kind("mismatch"));
    EXPECT_EQ(fetch_from({release({asset(url, "md5:00")})}), kind("noHash"));
    EXPECT_THAT(fetch_from({release({asset(site.url("/demo", "localhost"))})}), HasSubstr("badRedirect"));
    site.answer("/repos/me/demo/releases/latest",
                http_answer(200, write_json(release({asset(url + "?latest")}))));
    EXPECT_EQ(fetch_from({early}), url + "?latest");
    for (auto text : {"me", "me/..", "me/demo/x", "me/demo?"}) {
        EXPECT_EQ(failure_of(fetch(GitHubRequest{text})), kind("badAddress"));
    }
}

}  // namespace
}  // namespace qv::plugins
