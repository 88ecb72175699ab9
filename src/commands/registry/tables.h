// What the interface can call: every native module with its commands, parameters and events, in order.
//
// tables.cpp is the list itself. It is a contract with everybody who writes an interface: a name, a parameter
// or an event that is there stays there. Who does the work of a command stands in
// src/commands/registry/commands.h.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace qv::commands {

// How the interface learns what came of a call.
enum class Answer : std::uint8_t {
    at_once,     // the call's own result; the interface waits for it
    by_promise,  // the call returns a promise
    by_event,  // the call returns null. The module's event "done" follows, with the number that the interface
               // passed first: {id, ok: true, value} or {id, ok: false, error}
};

struct CommandEntry {
    std::string_view name;
    Answer answer;
    std::string_view parameters{};  // names, with a blank between them; "_" begins one that has no effect
};

struct ModuleEntry {
    std::string_view name;
    std::span<const CommandEntry> commands;
    std::span<const std::string_view> events;
};

std::span<const ModuleEntry> module_tables();

}  // namespace qv::commands
