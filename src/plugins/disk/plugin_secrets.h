// A plugin's secrets. Their values lie in the keyring alone. Their names are recorded in the state before a
// value is written and until it is deleted, so that a removal finds every one.
//
// All of this needs the permission "secrets", and blocks for as long as the keyring does. In a window that
// was opened by another player there are no secrets: none is found, kept or deleted.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "src/plugins/disk/lookup.h"

namespace qv::plugins {

// The keyring's service for one installation of a plugin.
std::string secret_service(const std::string& id, std::uint64_t vault);

Result<std::optional<std::string>> get_plugin_secret(const PluginFolders& folders, const PluginCopy& caller,
                                                     const std::string& name);
Result<> set_plugin_secret(const PluginFolders& folders, const PluginCopy& caller, const std::string& name,
                           const std::string& value);
Result<> remove_plugin_secret(const PluginFolders& folders, const PluginCopy& caller,
                              const std::string& name);

}  // namespace qv::plugins
