// All modules of one host, numbered. Commands and events cross into the script as numbers, so that a call
// or an event costs no look-up by name there.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "host/module.h"

namespace qv::host {

class ModuleTable {
public:
    struct Entry {
        const Command* command = nullptr;
        std::string module;  // as errors say it: "native:mpv"

        std::string name() const { return module + "." + command->name; }
    };

    // Fails when a module carries a mistake or two have one name.
    static Result<std::shared_ptr<const ModuleTable>> make(std::vector<Module> modules);

    const std::vector<Module>& modules() const { return modules_; }

    // nullptr when no command has the number.
    const Entry* command(std::size_t number) const;

    // The number of a declared event.
    std::optional<std::size_t> event(std::string_view module, std::string_view event) const;

    // What the script needs to know: [{name, commands: [name], firstCommand, events: [name], firstEvent}].
    Json describe() const;

private:
    explicit ModuleTable(std::vector<Module> modules);

    std::vector<Module> modules_;
    std::vector<Entry> commands_;
};

}  // namespace qv::host
