// The running plugins of one interface: the module behind its global `isolates` (interface/README.md).
//
// Until a plugin is started there is no process and no thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "host/host.h"
#include "host/module_table.h"
#include "platform/locked.h"

namespace qv::host {

class Isolate;

class Isolates : public std::enable_shared_from_this<Isolates> {
public:
    // Of the modules, plugins may call "pluginapi" alone. `program` is what runs them.
    static Result<std::shared_ptr<Isolates>> make(const std::vector<Module>& modules, PluginFetch fetch,
                                                  PluginInstallation installation_of,
                                                  std::filesystem::path program);

    Module module();

    // Any thread; does not wait.
    void stop_all();

private:
    Isolates() = default;
    Result<> start(std::uint64_t number, std::string name, std::string main);
    std::shared_ptr<Isolate> find(std::uint64_t number);

    std::filesystem::path program_;
    PluginInstallation installation_of_;
    std::shared_ptr<const ModuleTable> for_plugins_;
    platform::Locked<std::map<std::uint64_t, std::shared_ptr<Isolate>>> running_;
};

}  // namespace qv::host
