// The environment variables of this process.
//
// They are copied when the program starts, and only the copy is read and changed from then on: the
// system's own list must not be touched while other threads read it. Every program that this one starts
// gets the copy with all changes; libraries that read the system's list see it as it was at the start, but
// for DVDCSS_CACHE (program.h).
//
// A variable has three states, and callers care about different ones:
//     environment_bytes("X")  -> nothing when unset; otherwise its bytes, which may be none at all
//     environment_text("X")   -> the same, but nothing as well when the bytes are not UTF-8
//
// Every function may be called from any thread and sees all changes made before.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qv::platform {

std::optional<std::string> environment_bytes(std::string_view name);
std::optional<std::string> environment_text(std::string_view name);

// A name that is empty or holds "=" or a NUL, and a value with a NUL, cannot exist and are ignored.
void set_environment(std::string_view name, std::string_view value);
void remove_environment(std::string_view name);

// One difference between this process's environment and that of a program it starts.
struct EnvironmentChange {
    std::string name;
    std::optional<std::string> value;  // nothing removes the variable
};

// The whole environment for a child as "NAME=value" entries, the changes applied in order.
std::vector<std::string> child_environment(std::span<const EnvironmentChange> changes);

}  // namespace qv::platform
