// What this machine has to offer, read anew at each call.
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"

namespace qv::platform {

// The machine's whole memory in bytes; 0 when unknown.
std::uint64_t memory_size();

// The memory that this process has for itself alone, in bytes.
Result<std::uint64_t> private_memory();

// True only when the machine says that it runs from a battery. A failure to find out means mains.
bool on_battery();

// Another text each time that the system starts; empty when unknown.
std::string boot_id();

}  // namespace qv::platform
