// When each key of a storage file was last changed, so that runs which share the file agree on the newest
// text, whoever wrote it. The file itself keeps this, as a member beside its entries:
//
//     "changed":{"boot":"…","rewritten":81273…,"keys":{"a94f…":81274…, …}}
//
// All processes share the clock until the system restarts; times of an earlier boot count as none, and so do
// those ahead of the clock, as after a virtual machine was set back. Until the restart a removed key keeps
// its time, too, or a run that knows an older text would bring it back. Keys are therefore named by their
// hash: what the viewer removes may have been private.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json.h"
#include "platform/clock.h"

namespace qv::host {

class ChangeTimes {
public:
    using Time = platform::Clock::time_point;

    // From the members of a file beside its entries.
    explicit ChangeTimes(const JsonObject& members);
    void put_into(JsonObject& members) const;

    // The clock's start when nobody has changed the key since the system started.
    Time of(std::string_view key) const;
    void set(std::string_view key, Time time);

    // When the file was last written where none was, or a damaged one: with what one run knew, which may be
    // older than what others had stored.
    Time rewritten;

private:
    std::map<std::string, Time> times_;  // by the keys' hashes
};

}  // namespace qv::host
