// A plugin that does what it is told, and the beginning of test scripts that use it.
#pragma once

#include <string>

#include "tests/app/player.h"
#include "tests/app/script_tools.h"

namespace qv::test {

// Into the player's folder `id`. It evaluates each message and posts the value, or the error's text.
inline void write_obedient_plugin(const Player& player, const std::string& id) {
    player.write(id + "/plugin.json", R"({"id": ")" + id + R"(", "name": "N", "version": "1.0.0", "api": 1,
        "userHosts": true, "permissions": [{"name": "net"}, {"name": "secrets"},
        {"name": "storage", "optional": true}]})");
    player.write(id + "/main.js", R"(const api = native("pluginapi");
        plugin.on("message", (code) => (async () => eval(code))().catch((error) => error.message).then(plugin.post));)");
}

// Follows the script_tools. `install(id)` installs a plugin and grants it the `server`; `inside(id, code)`
// answers what the code yields in that plugin.
inline std::string plugin_script(const std::string& server) {
    return "const server = '" + server + R"js(';
    const plugins = native("plugins");
    async function install(id) {
        const { plugin, incumbent } = await plugins.inspect(`${here}/${id}`);
        await plugins.install(`${here}/${id}`, plugin.hash, incumbent, ["storage"], [], true);
        await plugins.grantOrigin(id, server, []);
    }
    async function inside(id, code, digest) {
        const { main, hash } = await plugins.source(id);
        const isolate = isolates.start(`${id}#${digest ?? hash}`, main);
        isolate.post(code);
        const answer = await Promise.race([once(isolate, "message"), once(isolate, "end")]);
        isolate.stop();
        return answer;
    }
)js";
}

}  // namespace qv::test
