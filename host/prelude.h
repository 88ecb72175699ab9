// The part of the script interface that is written in JavaScript. It runs first in every isolate.
#pragma once

#include <string_view>

namespace qv::host {

// A function (call, modules, isPlugin) that equips the global object and answers what the engine calls back.
extern const std::string_view prelude;

}  // namespace qv::host
