// The beginning of test scripts for the module "cast".
#pragma once

#include <string>

#include "tests/app/script_tools.h"

namespace qv::test {

// Includes the script_tools. `ask` resolves to a command's value, or to "!" and its error; `call` does the
// same at once. `becomes` waits for a state and resolves to the status.
inline std::string cast_script(const std::string& status_command) {
    return script_tools + R"(
    const cast = native("cast");
    const statusNow = () => cast.)" +
           status_command + R"(();
    const ask = askerOf(cast);
    const call = (command, ...values) => {
        try { return cast[command](...values); } catch (error) { return "!" + error.message; }
    };
    const becomes = async (...states) => {
        await until(() => states.includes(statusNow().state), statusNow);
        return statusNow();
    };
)";
}

}  // namespace qv::test
