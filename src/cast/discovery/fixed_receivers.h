// QVUI_CAST_DEVICES names a JSON file {"cast": […], "dlna": […]} whose entries stand in for discovery.
#pragma once

#include <optional>

#include "base/json.h"

namespace qv::cast {

struct FixedReceiverLists {
    JsonArray cast;
    JsonArray dlna;
};

// Nothing when the switch is not set; empty lists when the file is of no use. Only entries whose addresses
// all lead to this machine are kept, unchanged. Reads the file at each call.
std::optional<FixedReceiverLists> publish_cast_devices();

}  // namespace qv::cast
