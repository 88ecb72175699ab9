// The steps of a diagnosis (cast/state/diagnosis.h) that concern a DLNA renderer. They only ask.
#pragma once

#include <string>

#include "src/cast/state/diagnosis.h"
#include "src/dlna/upnp/device_client.h"

namespace qv::dlna {

net::Task<cast::Diagnosis> diagnose_renderer(DeviceClient client, IpAddress address, std::string location,
                                             net::Clock::time_point deadline);

}  // namespace qv::dlna
