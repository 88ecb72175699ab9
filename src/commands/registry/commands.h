// Who does the work of the interface's commands.
//
// The tables (src/commands/registry/tables.h) say which commands there are. Every subsystem brings the work
// of its own, by name, and start-up makes the modules of it all:
//
//     void add_cover_commands(Commands& commands) {
//         commands.implement("catalog", "coverAllow", [](bool on) { … });
//         commands.implement("mpv", "coverArt", [](const fs::path& song) -> Result<Bytes> { … });
//     }
//
//     Commands commands;
//     add_cover_commands(commands);
//     …
//     QV_TRY(commands.check_complete());
//     QV_TRY(setup.modules, std::move(commands).modules());
//
// The work is any callable as host/module.h describes it: its parameters are what the interface passes, it
// returns nothing, a value or a Result. A file passes as a std::filesystem::path (src/media/file_json.h).
// Where it runs is up to the table: `at_once` on the script's thread, which waits for it, `by_promise` on a
// worker.
//
// Work that answers `by_event` returns a Task, which runs in the background. It does not see the number that
// the interface passes first, and several of its calls may run side by side:
//
//     net::Task<Result<std::string>> read_title(std::string url);
//     commands.implement("catalog", "oembedTitle", read_title);
//
// Start-up's thread alone uses this, before the host runs.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "host/module.h"
#include "src/commands/registry/request.h"
#include "src/commands/registry/tables.h"

namespace qv::commands {

class Commands {
public:
    Commands();

    // Takes the work of a command. A name that is in no table, a wrong number of parameters and a command
    // that has its work already are mistakes in the program; `modules` reports them.
    template <class Work>
    void implement(std::string_view module, std::string_view command, Work work) {
        if constexpr (gives_task<Work>) {
            add(module, host::make_command({}, std::string(command), {}, Request(module, std::move(work))),
                true);
        } else {
            add(module, host::make_command({}, std::string(command), {}, std::move(work)), false);
        }
    }

    // For a command that answers by promise and must take effect in the order of the calls, which workers do
    // not keep. `first_step` takes the arguments on the script's thread and returns the work for the worker.
    template <class FirstStep>
    void implement_in_two_steps(std::string_view module, std::string_view command, FirstStep first_step) {
        using Arguments = typename host::Signature<FirstStep>::Arguments;
        host::Command work{.name = std::string(command), .argument_count = std::tuple_size_v<Arguments>};
        work.prepare = [first_step](const host::Caller&, const auto& argument) -> Result<host::Command::Job> {
            Arguments values;
            QV_TRY(host::detail::read_arguments<0>(values, argument));
            return
                [rest = std::apply(first_step, std::move(values))]() mutable { return host::answer(rest()); };
        };
        add(module, std::move(work), false);
    }

    // The like for a command that answers by event. `first_step` is no coroutine: it runs on the script's
    // thread and returns the task for the background, which owns all that it uses.
    template <class FirstStep>
    void implement_in_call_order(std::string_view module, std::string_view command, FirstStep first_step) {
        OrderedRequest<FirstStep> request{std::string(module), std::move(first_step)};
        add(module, host::make_command({}, std::string(command), {}, std::move(request)), true);
    }

    // A command without work is a mistake in the program, too. Fails with every mistake, those included.
    Result<> check_complete() const;

    // All modules in their order, ready for the host, with the commands that have their work: a test of one
    // subsystem brings only its own. Fails with every mistake that was made in `implement`.
    Result<std::vector<host::Module>> modules() &&;

private:
    struct Slot {
        const ModuleEntry* module;
        Answer answer;
        host::Command command;  // without `prepare` until it has its work
    };

    void add(std::string_view module, host::Command work, bool by_event);

    std::vector<Slot> slots_;  // in the order of the tables
    std::vector<std::string> mistakes_;
};

}  // namespace qv::commands
