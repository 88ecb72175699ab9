// Whether a plugin may act now. Nothing is cached, so a withdrawn grant holds from the next call on.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "host/module.h"
#include "src/plugins/disk/folders.h"
#include "src/plugins/disk/reach.h"

namespace qv::plugins {

// The record of a plugin that is approved and switched on, and holds the permission.
Result<Record> find_plugin_on(const Records& plugins, const std::string& id,
                              std::optional<Permission> permission = std::nullopt);

// Which plugin an isolate runs, and which files of it.
struct PluginCopy {
    std::string id;
    std::string files;               // their digest
    std::uint64_t installation = 0;  // the record's `vault` when it started

    // The caller's isolate is named "ID#DIGEST".
    static Result<PluginCopy> of(const host::Caller& caller);
};

// As find_plugin_on, and fails too when the copy's files are not the approved ones any more, or belong to an
// installation that was removed: the next one may have the same files, and its data is its own.
Result<Record> refuse_replaced_plugin_call(const PluginCopy& copy, const Records& plugins,
                                           Permission permission);

// --- These read the state, and so block ------------------------------------------------------------

// For PluginCopy::installation, by the isolate's name. 0 when the plugin is not installed.
std::uint64_t find_installation(const PluginFolders& folders, const std::string& isolate);

// Of a plugin that is on.
Result<Record> find_plugin_record(const PluginFolders& folders, const std::string& id);

// Of a plugin that is on or off.
Result<PluginReach> find_installed_plugin(const PluginFolders& folders, const std::string& id);

// Of a plugin that is on and has anything to do with the network.
Result<PluginReach> require_net_or_media_hosts(const PluginFolders& folders, const std::string& id);

Result<> check_plugin_may_reach(const PluginFolders& folders, const std::string& id,
                                const std::string& address);

}  // namespace qv::plugins
