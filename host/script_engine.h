// The JavaScript engine with everything it knows of the world: the modules it may call and their events.
//
// It lives on one thread from its making to its end. What the script sees is described in
// interface/README.md; the part of it that is written in JavaScript stands in prelude.cpp.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "host/module_table.h"

namespace qv::host {

class ScriptEngine {
public:
    // Does the work of a by-promise command on another thread and brings its answer back through `settle`.
    using StartBody =
        std::function<void(const ModuleTable::Entry& command, Command::Job work, std::uint64_t call)>;

    // Fails where the system lacks what making an engine would abort the process for.
    static Result<> check_system();

    // The engine aborts the process when the system refuses it a thread. From now on it starts one, with
    // the first script, and keeps that; it compiles code and collects garbage on the script's own thread.
    // There is no WebAssembly then, and long calculations take up to four times as long. To be called before
    // the first engine is made: afterwards it crashes.
    static void make_do_with_one_thread();

    // `caller` says whose script this is: the interface's, or a plugin's, which gets no console, time, window
    // or storage.
    ScriptEngine(std::shared_ptr<const ModuleTable> modules, StartBody start_body, Caller caller = {});
    ~ScriptEngine();

    // Runs the script up to its first wait. An error names file and line: it did not start. What goes wrong
    // later is reported on the console; it ends a plugin.
    Result<> run(std::string_view text, const std::string& file);

    // Hands an event to the script's listeners.
    void deliver(std::size_t event, Json payload);

    // Fulfils or rejects the promise that a by-promise command's call has answered.
    void settle(std::uint64_t call, Result<Json> answer);

private:
    struct Insides;
    std::unique_ptr<Insides> insides_;
};

// A command's work, with whatever it throws turned into an error.
Result<Json> run_command(const ModuleTable::Entry& command, Command::Job& work);

}  // namespace qv::host
