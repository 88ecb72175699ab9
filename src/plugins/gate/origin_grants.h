// The addresses of the viewer's own that a plugin may reach, and the certificates accepted there.
//
// The changes block, and return the plugin's origins as they are afterwards.
#pragma once

#include <string>
#include <vector>

#include "net/task.h"
#include "src/plugins/disk/folders.h"

namespace qv::plugins {

// `addresses` are the private addresses, in digits, to which the origin's name may lead.
Result<std::vector<std::string>> grant_origin(const PluginFolders& folders, const std::string& id,
                                              const std::string& address,
                                              const std::vector<std::string>& addresses);

// `origin` is one of the stored texts. Its addresses and pins go with it.
Result<std::vector<std::string>> revoke_origin(const PluginFolders& folders, const std::string& id,
                                               const std::string& origin);

Result<> pin_origin(const PluginFolders& folders, const std::string& id, const std::string& address,
                    const std::string& fingerprint);

// The first private addresses to which an origin's name leads, for the viewer to decide on.
net::Task<Result<std::vector<std::string>>> resolve_private_addresses(std::string address);

}  // namespace qv::plugins
