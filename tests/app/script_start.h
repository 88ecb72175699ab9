// What the scripts of these tests begin with.
#pragma once

#include <string>

namespace qv::test {

// `mpv`, `sleep(ms)`, and `until(test, state)`, which after two minutes in vain closes the window and throws.
// The error shows what `state`, if there is one, returns then.
inline const std::string script_start = R"(
    const mpv = native("mpv");
    const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
    const until = async (test, state) => {
        for (const end = Date.now() + 120000; !(await test()); await sleep(5)) {
            if (Date.now() < end) continue;
            ui.close();
            throw new Error(`in vain: ${test} ${JSON.stringify(state?.()) ?? ""}`);
        }
    };
)";

}  // namespace qv::test
