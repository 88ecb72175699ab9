// What the scripts of these tests begin with.
#pragma once

#include <string>

namespace qv::test {

// `mpv`, `sleep(ms)`, and `until(test)`, which throws after 30 s in vain.
inline const std::string script_start = R"(
    const mpv = native("mpv");
    const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
    const until = async (test) => {
        for (const end = Date.now() + 30000; !(await test()); await sleep(5))
            if (Date.now() > end) throw new Error(`in vain: ${test}`);
    };
)";

}  // namespace qv::test
