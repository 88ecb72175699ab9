// The diary of installing and updating: the file "updater.log" in the data folder. Every start of an
// installed copy and every step of an update leaves a line there, so that one can see later what happened
// when.
#pragma once

#include <string_view>

namespace qv::home {

// Adds "SECONDS.MILLISECONDS pid ID TEXT". Any thread may call it; a line that cannot be written is lost.
void append_update_log(std::string_view text);

// From now on the log records of the installer and the updater go there, at every level.
void route_updater_records();

}  // namespace qv::home
