// Native modules: the only door between the interface's script and the program.
//
// A module is a name, a list of commands and a list of events, put together before the host runs:
//
//     host::Module module("mpv");
//     module.at_once("setProperty", {"name", "value"},
//                    [player](std::string name, Json value) { return player->set(name, value); });
//     module.by_promise("trashFile", {"path"},
//                       [](std::string path) -> Result<> { return platform::move_to_trash(path); });
//     module.event("window");
//
// The script then calls `native("mpv").setProperty("pause", true)`.
//
// A command is any callable. Its parameters say what the script must pass: each argument is read with
// from_json (base/json_record.h), in order, and the first that does not fit ends the call with
// "native:MODULE.COMMAND: argument N: reason". A missing argument reads as null, extra ones are ignored.
// It returns nothing, a value that to_json understands, or a Result of either; an error reaches the
// script as an Error object whose message is exactly the error's message. An exception that escapes
// answers "native:MODULE.COMMAND panicked: text" and harms nobody else.
//
// A command that must know who called takes a `const Caller&` as its first parameter.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/json_record.h"
#include "base/result.h"

namespace qv::host {

// Who made a call. The host alone fills it in; a script can neither choose nor forge it.
struct Caller {
    // Empty for the player's own interface, else the name of the plugin's isolate: the plugin's id, "#"
    // and 64 hex digits.
    std::string plugin;
    std::uint64_t installation = 0;  // of the plugin, when the isolate started

    bool is_plugin() const { return !plugin.empty(); }
};

enum class CommandKind {
    at_once,     // runs on the script's thread; its result is the call's answer
    by_promise,  // runs on a worker thread; the call answers a promise at once
};

// One command with its types erased. Built by make_command; run by the host.
struct Command {
    // The work of one call, with its arguments already read.
    using Job = std::move_only_function<Result<Json>()>;

    std::string name;
    std::vector<std::string> parameters;
    CommandKind kind = CommandKind::at_once;
    std::size_t argument_count = 0;  // how many arguments `prepare` asks for
    // Reads the arguments on the script's thread (`argument(n)`, n from 0) and returns the work, or the
    // argument error. May be called from one thread at a time only.
    std::function<Result<Job>(const Caller& caller, const std::function<Result<Json>(int)>& argument)>
        prepare;
};

// Makes a command of any callable, as Module::at_once and Module::by_promise do; for those who have the work
// before they have the module.
template <class Work>
Command make_command(CommandKind kind, std::string name, std::vector<std::string> parameters, Work work);

class Module {
public:
    // The name consists of letters, digits, "_", "-", "." and "/".
    explicit Module(std::string name);

    // Registers a command. The number of parameter names must equal the number of arguments that `work`
    // takes. A name that is no identifier, is reserved or stands twice is a mistake in the program: the
    // first such mistake is kept in `error()`, later registrations are dropped, and the host refuses to run.
    template <class Work>
    void at_once(std::string name, std::vector<std::string> parameters, Work work) {
        add(make_command(CommandKind::at_once, std::move(name), std::move(parameters), std::move(work)));
    }
    template <class Work>
    void by_promise(std::string name, std::vector<std::string> parameters, Work work) {
        add(make_command(CommandKind::by_promise, std::move(name), std::move(parameters), std::move(work)));
    }
    void add(Command command);

    // Declares an event. Only declared events are delivered.
    void event(std::string name);

    const std::string& name() const { return name_; }
    const std::vector<Command>& commands() const { return commands_; }
    const std::vector<std::string>& events() const { return events_; }
    const Result<>& error() const { return error_; }

private:
    std::string name_;
    std::vector<Command> commands_;
    std::vector<std::string> events_;
    Result<> error_;
};

// Sends an event with its payload to the listeners of a module, from any thread, without waiting. Events
// arrive in the order in which they were sent. Dropped silently when the module or the event is not
// declared, or while no host runs.
void emit_module_event(std::string_view module, std::string_view event, Json payload);

// For commands that hand the interface something to keep: calls `saved` on some thread once everything is on
// the disk that the script has in its storage at the end of its present turn. Never, when the host ends
// before.
void when_storage_is_saved(std::move_only_function<void()> saved);

// What a callable returns and takes: Signature<Work>::Return and ::Arguments, a tuple. For those who put
// something of their own around the work of a command.
template <class F>
struct Signature : Signature<decltype(&F::operator())> {};
template <class C, class R, class... A>
struct Signature<R (C::*)(A...) const> {
    using Return = R;
    using Arguments = std::tuple<std::decay_t<A>...>;
};
template <class C, class R, class... A>
struct Signature<R (C::*)(A...)> : Signature<R (C::*)(A...) const> {};
template <class R, class... A>
struct Signature<R (*)(A...)> {
    using Return = R;
    using Arguments = std::tuple<std::decay_t<A>...>;
};

// What a command answers when its work returns this.
inline Result<Json> answer(Result<> done) {
    if (!done) return fail(std::move(done).error());
    return Json();
}
template <class T>
Result<Json> answer(Result<T> value) {
    if (!value) return fail(std::move(value).error());
    return to_json(*std::move(value));
}
template <class T>
Result<Json> answer(T value) {
    return to_json(std::move(value));
}

// Everything below only helps make_command read the arguments.
namespace detail {

template <class Tuple>
inline constexpr bool takes_caller = false;
template <class... Rest>
inline constexpr bool takes_caller<std::tuple<Caller, Rest...>> = true;

Error argument_error(int index, const Error& reason);  // "argument N: reason", N = index + 1

// Reads the arguments into `values` from left to right; the first failure wins.
template <std::size_t Skip, std::size_t I = Skip, class Tuple>
Result<> read_arguments(Tuple& values, const std::function<Result<Json>(int)>& argument) {
    if constexpr (I == std::tuple_size_v<Tuple>) {
        return {};
    } else {
        constexpr int index = static_cast<int>(I - Skip);
        using Value = std::tuple_element_t<I, Tuple>;
        Result<Json> given = argument(index);
        if (!given) return fail(std::move(given).error());
        Result<Value> value = from_json<Value>(*std::move(given));
        if (!value) return fail(argument_error(index, value.error()));
        std::get<I>(values) = *std::move(value);
        return read_arguments<Skip, I + 1>(values, argument);
    }
}

}  // namespace detail

template <class Work>
Command make_command(CommandKind kind, std::string name, std::vector<std::string> parameters, Work work) {
    using Return = typename Signature<Work>::Return;
    using Arguments = typename Signature<Work>::Arguments;
    constexpr std::size_t skip = detail::takes_caller<Arguments> ? 1 : 0;

    auto shared = std::make_shared<Work>(std::move(work));
    auto prepare = [shared](const Caller& caller,
                            const std::function<Result<Json>(int)>& argument) -> Result<Command::Job> {
        Arguments values;
        if constexpr (skip == 1) std::get<0>(values) = caller;
        if (auto read = detail::read_arguments<skip>(values, argument); !read) return fail(read.error());
        return Command::Job([shared, values = std::move(values)]() mutable -> Result<Json> {
            if constexpr (std::is_void_v<Return>) {
                std::apply(*shared, std::move(values));
                return Json();
            } else {
                return answer(std::apply(*shared, std::move(values)));
            }
        });
    };
    return {std::move(name), std::move(parameters), kind, std::tuple_size_v<Arguments> - skip,
            std::move(prepare)};
}

}  // namespace qv::host
