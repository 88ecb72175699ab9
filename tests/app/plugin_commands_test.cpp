#include <gtest/gtest.h>

#include "src/media/cache/cache_files.h"
#include "src/media/intro/fingerprint_file.h"
#include "tests/app/scripted_player.h"
#include "tests/support/plugin_package.h"

namespace qv::app {
namespace {

using PluginCommands = test::ScriptedPlayer;

TEST_F(PluginCommands, InstallGrantAndRemoveAcrossARestart) {
    player.write("demo.qvplugin",
                 test::zip_of(test::plugin_files("demo", "1.0.0",
                                                 R"("permissions": [{"name": "toast", "optional": true}])")));
    const auto first = run(R"(
        const plugins = native("plugins");
        const failure = (error) => console.log(error.message);
        (async () => {
            const { plugin, installed, incumbent } = await plugins.inspect(here + "/demo.qvplugin");
            console.log(installed, incumbent, (await plugins.list()).length);
            await plugins.install(here + "/demo.qvplugin", plugin.hash, incumbent, [], [], false);
            await plugins.source("demo").catch(failure);
            await plugins.setEnabled("demo", true, plugin.hash, ["toast"], []);
            await plugins.setLevel("demo", "process");
            await plugins.installFetched("0", plugin.hash, [], [], true).catch(failure);
            console.log((await plugins.capabilities()).video.includes("h264"));
            plugins.fetchLink(7, "https://127.0.0.1/demo", "sha256:" + plugin.hash);
            console.log((await new Promise((done) => plugins.on("done", done))).error);
        })().catch(failure).then(() => ui.close());)");
    EXPECT_EQ(first.output,
              "null none 0\nthe plugin demo is not on\nplugin-failure:{\"kind\":\"gone\"}\ntrue\n"
              "plugin-failure:{\"kind\":\"privateAddress\",\"host\":\"127.0.0.1\"}\n")
        << first.errors;

    player.write("data/plugins/.incoming-demo-1/main.js", "left by a crash");
    const auto second = run(R"(
        const plugins = native("plugins");
        (async () => {
            const [entry] = await plugins.list();
            const { main, locales, hash } = await plugins.source("demo");
            console.log(JSON.stringify({ ...entry, hash: hash === entry.hash }));
            console.log(main, locales.de["manifest.name"]);
            await plugins.remove("demo");
            console.log((await plugins.list()).length);
        })().catch((error) => console.log(error.message)).then(() => ui.close());)");
    EXPECT_EQ(
        second.output,
        R"({"id":"demo","name":"Demo","version":"1.0.0","api":1,"author":"","description":"","hosts":[],)"
        R"("userHosts":false,"mediaHosts":[],"permissions":[{"name":"toast","optional":true,"granted":true}],)"
        R"("sections":[],"settings":false,"glyph":null,"icon":null,"accent":null,)"
        R"("labels":{"de":{"name":"Beispiel","description":null,"sections":{},"reasons":{}}},"hash":true,)"
        R"("enabled":true,"approved":true,"origins":[],"addresses":{},"pins":{},"level":"process",)"
        R"("source":{"kind":"file","name":"demo.qvplugin"},"fetch":[],"error":null})"
        "\n// version 1.0.0 Beispiel\n0\n")
        << second.errors;
    EXPECT_FALSE(player.has("data/plugins/demo"));
    EXPECT_FALSE(player.has("data/plugins/.incoming-demo-1"));
}

TEST_F(PluginCommands, TheViewersLastWordCounts) {
    player.write("demo.qvplugin",
                 test::zip_of(test::plugin_files("demo", "1.0.0",
                                                 R"("userHosts": true, "permissions": [{"name": "net"}])")));
    const auto finished = run(R"(
        const plugins = native("plugins");
        (async () => {
            const { plugin, incumbent } = await plugins.inspect(here + "/demo.qvplugin");
            await plugins.install(here + "/demo.qvplugin", plugin.hash, incumbent, [], [], true);
            const wrong = new Set();
            for (let round = 0; round < 30; ++round) {
                await Promise.all([plugins.grantOrigin("demo", "http://nas", []),
                                   plugins.revokeOrigin("demo", "http://nas:80")]);
                await Promise.all([plugins.setEnabled("demo", true, plugin.hash, [], []),
                                   plugins.setEnabled("demo", false, "", [], [])]);
                const [{ enabled, origins }] = await plugins.list();
                if (enabled) wrong.add("on");
                if (origins.length > 0) wrong.add("granted");
                await plugins.setEnabled("demo", true, plugin.hash, [], []);
            }
            console.log([...wrong].join() || "as told");
        })().catch((error) => console.log(error.message)).then(() => ui.close());)");
    EXPECT_EQ(finished.output, "as told\n") << finished.errors;
}

TEST_F(PluginCommands, ARemovalTakesTheFingerprintsAlongEvenAfterACrash) {
    const auto file_of = [](const std::string& id) {
        return "data/cache/intro/" + media::cache_file_stem(id) + ".qv";
    };
    for (const std::string id : {"demo", "demo-two", "crashed"}) {
        const Bytes file = media::build_fingerprint_file({"plugin://" + id + "/film"}, {{1, 2, 3}});
        player.write(file_of(id), std::string(ByteView(file).text()));
    }
    player.write("data/plugins/state.json", R"({"leaving": {"crashed": {"generation": 1}}})");
    player.write("data/plugins/no\xffname/main.js", "");
    const auto finished = run(R"(
        const plugins = native("plugins");
        (async () => {
            console.log((await plugins.list()).map(({ id }) => escape(id)).join());
            await plugins.remove("demo");
        })().catch((error) => console.log(error.message)).then(() => ui.close());)");
    EXPECT_EQ(finished.output, "no%uFFFDname\n") << finished.errors;
    EXPECT_FALSE(player.has(file_of("demo")));
    EXPECT_FALSE(player.has(file_of("crashed")));
    EXPECT_TRUE(player.has(file_of("demo-two")));
}

}  // namespace
}  // namespace qv::app
