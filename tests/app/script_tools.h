// What the script of a ScriptedPlayer may use besides the script_start, whichever module it tests. It has to
// be put in front: run(script_tools + "…").
#pragma once

#include <string>

namespace qv::test {

// `once(source, event)` resolves to the next payload. `askerOf(module)` returns a function that calls a
// command which answers by "done", and resolves to its value or to "!" and its error. `expect` compares JSON,
// key order included, and prints what is wrong and nothing else.
inline const std::string script_tools = R"(
    const once = (source, event) => new Promise((done) => source.on(event, done));
    function askerOf(module) {
        const waiting = new Map();
        let lastId = 0;
        module.on("done", ({ id, ok, value, error }) => {
            if (!waiting.has(id)) console.log("a second answer to " + id);
            waiting.get(id)(ok ? value : "!" + error);
            waiting.delete(id);
        });
        return (command, ...values) => new Promise((done) => {
            waiting.set(++lastId, done);
            module[command](lastId, ...values);
        });
    }
    const expect = (got, wanted) => {
        if (JSON.stringify(got) !== JSON.stringify(wanted)) console.log(JSON.stringify({ got, wanted }));
    };
    const torrentPrefs = { seeding: false, portForward: false, encryption: "on", proxy: "" };
)";

}  // namespace qv::test
