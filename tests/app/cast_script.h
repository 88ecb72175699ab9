// The beginning of test scripts for the module "cast".
#pragma once

#include <string>

namespace qv::test {

// `ask` resolves to a command's value, or to "!" and its error; `call` does the same at once. `until` waits
// for a state and resolves to the status.
inline std::string cast_script(const std::string& status_command) {
    return R"(
    const cast = native("cast");
    const statusNow = () => cast.)" +
           status_command + R"(();
    const waiting = new Map();
    let lastId = 0;
    cast.on("done", ({ id, ok, value, error }) => {
        if (!waiting.has(id)) console.log("a second answer to " + id);
        waiting.get(id)(ok ? value : "!" + error);
        waiting.delete(id);
    });
    const ask = (command, ...values) => new Promise((done) => {
        waiting.set(++lastId, done);
        cast[command](lastId, ...values);
    });
    const call = (command, ...values) => {
        try { return cast[command](...values); } catch (error) { return "!" + error.message; }
    };
    const expect = (got, wanted) => {
        if (JSON.stringify(got) !== JSON.stringify(wanted)) console.log(JSON.stringify({ got, wanted }));
    };
    const eventually = async (condition) => {
        for (const end = Date.now() + 40000; !(await condition()); await sleep(10)) {
            if (Date.now() > end) return console.log("never " + condition + JSON.stringify(statusNow()));
        }
    };
    const until = async (...states) => {
        await eventually(() => states.includes(statusNow().state));
        return statusNow();
    };
)";
}

}  // namespace qv::test
