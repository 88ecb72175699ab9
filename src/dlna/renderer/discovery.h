// The list of DLNA renderers in the home. While it is started it searches in rounds; the fixed list
// (cast/discovery/fixed_receivers.h) replaces the search. Any thread.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/locked.h"
#include "src/dlna/renderer/device_info.h"
#include "src/dlna/upnp/device_client.h"

namespace qv::dlna {

class DlnaDiscovery {
public:
    // `hints` are further addresses to sweep. Does nothing when it runs already.
    void start(const DeviceClient& client, std::span<const std::string> hints);
    // Forgets all that was found.
    void stop_dlna_discovery() { running_.set(nullptr); }

    // Those of the last round, which ends after about 3 s. A single empty round changes nothing.
    std::vector<DlnaDeviceInfo> devices() const;

private:
    struct Running;
    platform::Locked<std::shared_ptr<Running>> running_;
};

}  // namespace qv::dlna
