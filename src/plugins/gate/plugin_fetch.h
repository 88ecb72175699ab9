// The work of `plugin.fetch`: a plugin's own requests, with its own cookies.
#pragma once

#include <string>

#include "base/json.h"
#include "host/module.h"

namespace qv::plugins {

class Gate;

// Takes {method, headers, body} and returns {status, url, headers, text}. The plugin's record is read anew
// for every redirect; media hosts do not count. Blocks, for about 30 s at most.
Result<Json> plugin_fetch(Gate& gate, const host::Caller& caller, const std::string& address, Json options);

}  // namespace qv::plugins
