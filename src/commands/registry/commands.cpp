#include "src/commands/registry/commands.h"

#include <fmt/core.h>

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

host::Command::Job failure(std::string text) {
    return [text = std::move(text)]() -> Result<Json> { return fail(text); };
}

host::Command unbuilt_command(const CommandEntry& entry) {
    host::Command command;
    command.name = entry.name;
    command.parameters = split(entry.parameters);
    command.argument_count = command.parameters.size();
    command.kind = entry.answer == Answer::by_promise ? host::CommandKind::body : host::CommandKind::at_once;
    command.prepare = [](const host::Caller&, const Arguments&) { return failure("not built yet"); };
    return command;
}

// The host keeps plugins away from every module but "pluginapi"; this keeps the interface away from that one.
void keep_for_plugins(host::Command& command) {
    command.prepare = [prepare = std::move(command.prepare)](
                          const host::Caller& caller,
                          const Arguments& argument) -> Result<host::Command::Job> {
        if (!caller.is_plugin()) return failure("native:pluginapi is for plugins");
        return prepare(caller, argument);
    };
}

}  // namespace

Commands::Commands() {
    for (const ModuleEntry& module : module_tables()) {
        for (const CommandEntry& entry : module.commands) {
            slots_.push_back({&module, entry.answer, unbuilt_command(entry)});
        }
    }
}

void Commands::add(std::string_view module, host::Command work, bool by_event) {
    const auto mistake = [&](std::string_view text) {
        mistakes_ += fmt::format("{}{}.{} {}", mistakes_.empty() ? "" : "; ", module, work.name, text);
    };
    const auto slot = std::ranges::find_if(slots_, [&](const Slot& candidate) {
        return candidate.module->name == module && candidate.command.name == work.name;
    });
    if (slot == slots_.end()) return mistake("is in no table");
    if (slot->built) return mistake("is implemented twice");
    if (by_event != (slot->answer == Answer::by_event)) {
        return mistake(by_event ? "answers at once or by promise and is implemented with a Task"
                                : "answers by event and is implemented without a Task");
    }
    if (work.argument_count != slot->command.argument_count) {
        return mistake(fmt::format("has {} parameters and is implemented with {}",
                                   slot->command.argument_count, work.argument_count));
    }
    slot->command.prepare = std::move(work.prepare);
    slot->built = true;
}

Result<std::vector<host::Module>> Commands::modules() && {
    if (!mistakes_.empty()) return fail(mistakes_);
    std::vector<host::Module> modules;
    auto slot = slots_.begin();
    for (const ModuleEntry& entry : module_tables()) {
        host::Module module{std::string(entry.name)};
        for (; slot != slots_.end() && slot->module == &entry; ++slot) {
            if (entry.name == "pluginapi") keep_for_plugins(slot->command);
            module.add(std::move(slot->command));
        }
        for (std::string_view event : entry.events) module.event(std::string(event));
        modules.push_back(std::move(module));
    }
    return modules;
}

std::vector<std::string> Commands::unbuilt() const {
    std::vector<std::string> names;
    for (const Slot& slot : slots_) {
        if (!slot.built) names.push_back(fmt::format("{}.{}", slot.module->name, slot.command.name));
    }
    return names;
}

}  // namespace qv::commands
