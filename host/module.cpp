#include "host/module.h"

#include <algorithm>
#include <array>

#include <fmt/core.h>

#include "base/text.h"

namespace qv::host {
namespace {

bool is_module_name(std::string_view name) {
    return !name.empty() && std::ranges::all_of(name, [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || c == '-' || c == '.' || c == '/';
    });
}

bool is_identifier(std::string_view name) {
    return !name.empty() && !is_ascii_digit(name.front()) && std::ranges::all_of(name, [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || c == '$';
    });
}

// The script language's own words, and the names that a module object has anyway or that would make it
// look like a promise or a package.
bool is_reserved(std::string_view name) {
    static constexpr auto words = std::to_array<std::string_view>(
        {"await",     "break",     "case",      "catch",  "class",      "const",   "continue",  "debugger",
         "default",   "delete",    "do",        "else",   "enum",       "export",  "extends",   "false",
         "finally",   "for",       "function",  "if",     "implements", "import",  "in",        "instanceof",
         "interface", "let",       "new",       "null",   "package",    "private", "protected", "public",
         "return",    "static",    "super",     "switch", "this",       "throw",   "true",      "try",
         "typeof",    "var",       "void",      "while",  "with",       "yield",   "on",        "off",
         "then",      "available", "__esModule"});
    return std::ranges::find(words, name) != words.end();
}

}  // namespace

Error detail::argument_error(int index, const Error& reason) {
    return Error(fmt::format("argument {}: {}", index + 1, reason.message()), reason.kind());
}

Module::Module(std::string name) : name_(std::move(name)) {
    if (!is_module_name(name_)) error_ = fail(fmt::format("`{}` is no name for a module", name_));
}

void Module::event(std::string name) {
    if (!error_) return;
    if (name.empty() || std::ranges::find(events_, name) != events_.end()) {
        error_ = fail(fmt::format("module {}: the event `{}` has no name or stands twice", name_, name));
        return;
    }
    events_.push_back(std::move(name));
}

void Module::add(Command command) {
    if (!error_) return;
    const auto refuse = [&](std::string_view reason) {
        error_ = fail(fmt::format("module {}: the command `{}` {}", name_, command.name, reason));
    };
    if (!is_identifier(command.name) || is_reserved(command.name)) return refuse("has no usable name");
    if (std::ranges::find(commands_, command.name, &Command::name) != commands_.end()) {
        return refuse("stands twice");
    }
    if (command.parameters.size() != command.argument_count) {
        return refuse(fmt::format("names {} parameters and takes {}", command.parameters.size(),
                                  command.argument_count));
    }
    commands_.push_back(std::move(command));
}

}  // namespace qv::host
