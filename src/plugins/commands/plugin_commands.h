// The commands with which the interface lists, fetches, installs, approves and removes plugins, and those
// with which a plugin reaches its stores and secrets. interface/reference/ describes them.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "src/commands/registry/commands.h"

namespace qv::plugins {

struct PluginFolders;
struct PluginModule;

// Drops what other subsystems hold of a removed plugin: at the removal, and again at the first "list" when
// the player died before that was finished. Called on a worker, with no lock held.
using ForgetPlugin = std::function<void(const std::string& id)>;

void add_plugin_commands(commands::Commands& commands, const std::shared_ptr<PluginModule>& module,
                         ForgetPlugin forget);

void add_plugin_api_commands(commands::Commands& commands, const PluginFolders& folders);

}  // namespace qv::plugins
