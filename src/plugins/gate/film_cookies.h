// A plugin's cookies as mpv may have them.
//
// FFmpeg sends a cookie to every host whose name merely ends with the cookie's domain, and over plain http
// although it is secure. So each cookie is left out that would go where it does not belong that way.
#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "src/plugins/gate/gate.h"

namespace qv::plugins {

// {file: "hex://" and a Netscape cookie file, values: ["name=value"]} for a film and the further addresses
// that it uses; null without a cookie. Blocks on the disk.
Result<Json> film_cookies(Gate& gate, const std::string& plugin, const std::string& address,
                          const std::vector<std::string>& others);

}  // namespace qv::plugins
