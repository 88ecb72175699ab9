#include "platform/machine.h"

#include <unistd.h>

#include <cstdio>

#include <fmt/core.h>

#include "base/text.h"
#include "platform/files.h"

namespace qv::platform {

std::uint64_t memory_size() {
    const long pages = ::sysconf(_SC_PHYS_PAGES);
    return pages > 0 ? static_cast<std::uint64_t>(pages) * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE))
                     : 0;
}

Result<std::uint64_t> private_memory() {
    // "size resident shared …", in pages.
    QV_TRY(auto text, read_file("/proc/self/statm"));
    std::uint64_t size = 0;
    std::uint64_t resident = 0;
    std::uint64_t shared = 0;
    if (std::sscanf(text.c_str(), "%lu %lu %lu", &size, &resident, &shared) != 3) {
        return fail("the system does not tell this process's memory");
    }
    return (resident - shared) * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
}

bool on_battery() {
    // Each supply has a folder of its own; only those that plug into a wall say whether they are online.
    auto supplies = list_folder("/sys/class/power_supply");
    if (!supplies) return false;
    bool unplugged = false;
    for (const auto& supply : *supplies) {
        const auto type = read_file(supply.path / "type");
        if (!type || trim(*type) != "Mains") continue;
        const auto online = read_file(supply.path / "online");
        if (!online || trim(*online) != "0") return false;
        unplugged = true;
    }
    return unplugged;
}

std::string boot_id() {
    const auto id = read_file("/proc/sys/kernel/random/boot_id");
    return id ? std::string(trim(*id)) : "";
}

}  // namespace qv::platform
