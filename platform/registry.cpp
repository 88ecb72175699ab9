#include "platform/registry.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "base/json.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/folders.h"

namespace qv::platform {

namespace {

constexpr std::string_view classes_path = "Software\\Classes\\";

Result<std::filesystem::path> registry_folder() {
    const auto roaming = roaming_folder();
    if (!roaming) return fail("no folder is known for this user's settings");
    return *roaming / "app.quorvane2";
}

// Whether the path, in lower case, is the key or lies below it.
bool belongs_to(std::string_view path, std::string_view key) {
    return path.starts_with(key) && (path.size() == key.size() || path[key.size()] == '\\');
}

}  // namespace

Result<Registry> Registry::read() {
    QV_TRY(auto folder, registry_folder());
    const auto file = folder / "registry.json";
    auto text = read_file(file);
    Registry registry;
    if (!text && text.error().kind() == ErrorKind::not_found) return registry;
    QV_TRY(auto content, with_context(text ? parse_json(*text) : fail(text.error()), path_text(file)));

    const auto fill = [&](Keys& keys, const Json* part) {
        if (!part || !part->is_object()) return;
        for (const auto& [path, values] : part->object()) {
            Key& key = keys[lower_case(path)];
            key.path = path;
            if (!values.is_object()) continue;
            for (const auto& [name, value] : values.object()) {
                if (value.is_text()) key.values[lower_case(name)] = {name, value.text()};
            }
        }
    };
    fill(registry.user_, content.find("user"));
    fill(registry.machine_, content.find("machine"));
    return registry;
}

std::vector<const Registry::Key*> Registry::find(Root root, std::string_view path) const {
    std::vector<const Key*> found;
    const auto look = [&](const Keys& keys, const std::string& key) {
        if (auto at = keys.find(lower_case(key)); at != keys.end()) found.push_back(&at->second);
    };
    const std::string below(path);
    if (root == Root::user) look(user_, below);
    if (root == Root::machine) look(machine_, below);
    if (root == Root::classes) {
        look(user_, std::string(classes_path) + below);
        look(machine_, std::string(classes_path) + below);
    }
    return found;
}

std::optional<std::string> Registry::value(Root root, std::string_view path, std::string_view name) const {
    for (const Key* key : find(root, path)) {
        if (auto at = key->values.find(lower_case(name)); at != key->values.end()) return at->second.text;
    }
    return std::nullopt;
}

std::vector<std::string> Registry::value_names(Root root, std::string_view path) const {
    std::map<std::string, std::string> names;
    for (const Key* key : find(root, path)) {
        for (const auto& [folded, value] : key->values) names.emplace(folded, value.name);
    }
    std::vector<std::string> result;
    for (const auto& [folded, name] : names) result.push_back(name);
    return result;
}

bool Registry::has_key(Root root, std::string_view path) const {
    const auto holds = [](const Keys& keys, const std::string& key) {
        return std::ranges::any_of(keys, [&](const auto& entry) { return belongs_to(entry.first, key); });
    };
    const std::string key = lower_case(path);
    const std::string in_classes = lower_case(std::string(classes_path)) + key;
    switch (root) {
        case Root::user: return holds(user_, key);
        case Root::machine: return holds(machine_, key);
        case Root::classes: return holds(user_, in_classes) || holds(machine_, in_classes);
    }
    return false;
}

void Registry::set_value(std::string_view path, std::string_view name, std::string_view value) {
    Key& key = user_[lower_case(path)];
    if (key.path.empty()) key.path = path;
    Value& slot = key.values[lower_case(name)];
    if (slot.name.empty()) slot.name = name;
    slot.text = value;
}

bool Registry::remove_value(std::string_view path, std::string_view name) {
    auto key = user_.find(lower_case(path));
    return key != user_.end() && key->second.values.erase(lower_case(name)) > 0;
}

bool Registry::remove_key(std::string_view path) {
    const std::string key = lower_case(path);
    return std::erase_if(user_, [&](const auto& entry) { return belongs_to(entry.first, key); }) > 0;
}

Result<RegistryEdit> RegistryEdit::begin() {
    QV_TRY(auto folder, registry_folder());
    QV_TRY(create_folders(folder));
    QV_TRY(auto lock, FileLock::exclusive_before(folder / "registry.lock", std::chrono::seconds(10)));
    QV_TRY(auto now, Registry::read());
    return RegistryEdit(std::move(lock), std::move(now));
}

Result<> RegistryEdit::save() {
    const auto part = [](const Registry::Keys& keys) {
        JsonObject object;
        for (const auto& [folded, key] : keys) {
            JsonObject values;
            for (const auto& [name, value] : key.values) values.append(value.name, value.text);
            object.append(key.path, std::move(values));
        }
        return object;
    };
    const Json content = JsonObject{{"user", part(tree.user_)}, {"machine", part(tree.machine_)}};
    QV_TRY(auto folder, registry_folder());
    return replace_file(folder / "registry.json", write_json_pretty(content) + "\n",
                        {.access = Access::owner_only});
}

}  // namespace qv::platform
