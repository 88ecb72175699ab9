#include "src/commands/registry/commands.h"

#include <fmt/format.h>

#include <algorithm>

namespace qv::commands {
namespace {

using Arguments = std::function<Result<Json>(int)>;

std::vector<std::string> split(std::string_view names) {
    std::vector<std::string> parameters;
    while (!names.empty()) {
        const std::size_t end = std::min(names.find(' '), names.size());
        parameters.emplace_back(names.substr(0, end));
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    return parameters;
}

Result<> report(const std::vector<std::string>& mistakes) {
    if (mistakes.empty()) return {};
    return fail(fmt::to_string(fmt::join(mistakes, "; ")));
}

host::Command declared_command(const CommandEntry& entry) {
    host::Command command;
    command.name = entry.name;
    command.parameters = split(entry.parameters);
    command.argument_count = command.parameters.size();
    command.kind =
        entry.answer == Answer::by_promise ? host::CommandKind::by_promise : host::CommandKind::at_once;
    return command;
}

// The host keeps plugins away from every module but "pluginapi"; this keeps the interface away from that one.
void keep_for_plugins(host::Command& command) {
    command.prepare = [prepare = std::move(command.prepare)](
                          const host::Caller& caller,
                          const Arguments& argument) -> Result<host::Command::Job> {
        if (caller.is_plugin()) return prepare(caller, argument);
        return []() -> Result<Json> { return fail("native:pluginapi is for plugins"); };
    };
}

}  // namespace

Commands::Commands() {
    for (const ModuleEntry& module : module_tables()) {
        for (const CommandEntry& entry : module.commands) {
            slots_.push_back({&module, entry.answer, declared_command(entry)});
        }
    }
}

void Commands::add(std::string_view module, host::Command work, bool by_event) {
    const auto mistake = [&](std::string_view text) {
        mistakes_.push_back(fmt::format("{}.{} {}", module, work.name, text));
    };
    const auto slot = std::ranges::find_if(slots_, [&](const Slot& candidate) {
        return candidate.module->name == module && candidate.command.name == work.name;
    });
    if (slot == slots_.end()) return mistake("is in no table");
    if (slot->command.prepare) return mistake("is implemented twice");
    if (by_event != (slot->answer == Answer::by_event)) {
        return mistake(by_event ? "answers at once or by promise and is implemented with a Task"
                                : "answers by event and is implemented without a Task");
    }
    if (work.argument_count != slot->command.argument_count) {
        return mistake(fmt::format("has {} parameters and is implemented with {}",
                                   slot->command.argument_count, work.argument_count));
    }
    slot->command.prepare = std::move(work.prepare);
}

Result<> Commands::check_complete() const {
    std::vector<std::string> mistakes = mistakes_;
    for (const Slot& slot : slots_) {
        if (slot.command.prepare) continue;
        mistakes.push_back(fmt::format("{}.{} has no work", slot.module->name, slot.command.name));
    }
    return report(mistakes);
}

Result<std::vector<host::Module>> Commands::modules() && {
    QV_TRY(report(mistakes_));
    std::vector<host::Module> modules;
    auto slot = slots_.begin();
    for (const ModuleEntry& entry : module_tables()) {
        host::Module module{std::string(entry.name)};
        for (; slot != slots_.end() && slot->module == &entry; ++slot) {
            if (!slot->command.prepare) continue;
            if (entry.name == "pluginapi") keep_for_plugins(slot->command);
            module.add(std::move(slot->command));
        }
        for (std::string_view event : entry.events) module.event(std::string(event));
        modules.push_back(std::move(module));
    }
    return modules;
}

}  // namespace qv::commands
