#include "platform/environment.h"

#include <unistd.h>

#include <functional>
#include <map>
#include <mutex>

#include "base/text.h"

namespace qv::platform {

namespace {

using Variables = std::map<std::string, std::string, std::less<>>;

struct Environment {
    std::mutex mutex;
    Variables variables;  // guarded by mutex

    Environment() {
        for (char** entry = environ; entry && *entry; ++entry) {
            const std::string_view text = *entry;
            const auto equals = text.find('=', 1);
            // Of a repeated name the first counts, as it does for the system's own look-up.
            if (equals != text.npos) variables.emplace(text.substr(0, equals), text.substr(equals + 1));
        }
    }
};

Environment& the_environment() {
    static auto& environment = *new Environment;
    return environment;
}

bool can_exist(std::string_view name, std::string_view value) {
    return !name.empty() && name.find('=') == name.npos && name.find('\0') == name.npos &&
           value.find('\0') == value.npos;
}

void change(Variables& variables, std::string_view name, std::optional<std::string_view> value) {
    if (!can_exist(name, value.value_or(""))) return;
    if (value) {
        variables.insert_or_assign(std::string(name), std::string(*value));
    } else if (auto found = variables.find(name); found != variables.end()) {
        variables.erase(found);
    }
}

}  // namespace

std::optional<std::string> environment_bytes(std::string_view name) {
    auto& environment = the_environment();
    std::lock_guard lock(environment.mutex);
    auto found = environment.variables.find(name);
    if (found == environment.variables.end()) return std::nullopt;
    return found->second;
}

std::optional<std::string> environment_text(std::string_view name) {
    auto value = environment_bytes(name);
    if (value && !is_valid_utf8(*value)) return std::nullopt;
    return value;
}

void set_environment(std::string_view name, std::string_view value) {
    auto& environment = the_environment();
    std::lock_guard lock(environment.mutex);
    change(environment.variables, name, value);
}

void remove_environment(std::string_view name) {
    auto& environment = the_environment();
    std::lock_guard lock(environment.mutex);
    change(environment.variables, name, std::nullopt);
}

std::vector<std::string> child_environment(std::span<const EnvironmentChange> changes) {
    Variables variables;
    {
        auto& environment = the_environment();
        std::lock_guard lock(environment.mutex);
        variables = environment.variables;
    }
    for (const auto& [name, value] : changes) change(variables, name, value);
    std::vector<std::string> entries;
    entries.reserve(variables.size());
    for (const auto& [name, value] : variables) entries.push_back(name + "=" + value);
    return entries;
}

}  // namespace qv::platform
