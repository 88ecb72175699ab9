// The one thread that starts programs.
//
// The system ends a child together with the THREAD that made it, so children must come from a thread that
// lives as long as the process. The same thread picks up children that nobody waits for any more.
//
// A child begins with copies of the descriptors of the thread that made it, and closes them. For a file on a
// disk that has gone silent that lasts until the disk answers. So this thread has a table of its own, without
// the player's files.
#pragma once

#include <sys/types.h>

#include <array>

#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::platform {

// What a new process is to become. All pointers stay the caller's and must live until launch() returns.
struct Launch {
    const char* program = nullptr;
    char* const* arguments = nullptr;    // the program's name first, a null pointer last
    char* const* environment = nullptr;  // a null pointer last
    const char* folder = nullptr;        // null: stay here
    std::array<int, 3> streams{
        -1, -1, -1};  // descriptors above 2 for standard input, output and errors; -1: keep ours
    bool dies_with_us = true;
};

struct Launched {
    pid_t id = 0;
    Descriptor process;  // readable once the process has ended
};

Result<Launched> launch(const Launch& what);

// Leaves it to the launcher to wait for a child, so that the system can forget it.
void abandon(pid_t child);

}  // namespace qv::platform
