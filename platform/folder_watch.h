// Hearing at once of files that arrive in a folder.
//
//     QV_TRY(auto watch, FolderWatch::start(inbox));
//     do look_into(inbox);  // after the start: no file can slip in between
//     while (watch.wait(stop));
#pragma once

#include <filesystem>
#include <stop_token>

#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::platform {

class FolderWatch {
public:
    // Fails without a folder, and when this user's programs watch as much as the system allows.
    static Result<FolderWatch> start(const std::filesystem::path& folder);

    // Waits until a file has got a name there by renaming, as with replace_file, since the start or the last
    // call. False when the wait was stopped, and when only a new watch will hear more: the folder was deleted
    // or moved, or there were more files than the system remembers.
    bool wait(const std::stop_token& stop) const;

private:
    FolderWatch(Descriptor events, int folder) : events_(std::move(events)), folder_(folder) {}

    Descriptor events_;
    int folder_;
};

}  // namespace qv::platform
