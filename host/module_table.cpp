#include "host/module_table.h"

#include <algorithm>

#include <fmt/core.h>

namespace qv::host {

Result<std::shared_ptr<const ModuleTable>> ModuleTable::make(std::vector<Module> modules) {
    for (auto module = modules.begin(); module != modules.end(); ++module) {
        QV_TRY(module->error());
        if (std::ranges::find(modules.begin(), module, module->name(), &Module::name) != module) {
            return fail(fmt::format("two modules are named `{}`", module->name()));
        }
    }
    return std::shared_ptr<const ModuleTable>(new ModuleTable(std::move(modules)));
}

ModuleTable::ModuleTable(std::vector<Module> modules) : modules_(std::move(modules)) {
    for (const Module& module : modules_) {
        for (const Command& command : module.commands()) {
            commands_.push_back({&command, "native:" + module.name()});
        }
    }
}

const ModuleTable::Entry* ModuleTable::command(std::size_t number) const {
    return number < commands_.size() ? &commands_[number] : nullptr;
}

std::optional<std::size_t> ModuleTable::event(std::string_view module, std::string_view event) const {
    std::size_t first = 0;
    for (const Module& candidate : modules_) {
        const auto& events = candidate.events();
        if (candidate.name() == module) {
            const auto found = std::ranges::find(events, event);
            if (found == events.end()) return std::nullopt;
            return first + static_cast<std::size_t>(found - events.begin());
        }
        first += events.size();
    }
    return std::nullopt;
}

Json ModuleTable::describe() const {
    JsonArray modules;
    std::size_t first_command = 0;
    std::size_t first_event = 0;
    for (const Module& module : modules_) {
        JsonArray commands;
        for (const Command& command : module.commands()) commands.emplace_back(command.name);
        modules.emplace_back(JsonObject{{"name", module.name()},
                                        {"commands", std::move(commands)},
                                        {"firstCommand", first_command},
                                        {"events", to_json(module.events())},
                                        {"firstEvent", first_event}});
        first_command += module.commands().size();
        first_event += module.events().size();
    }
    return modules;
}

}  // namespace qv::host
