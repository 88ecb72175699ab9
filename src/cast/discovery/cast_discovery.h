// The list of Chromecast receivers in the home. While it is started, an mDNS browse and a unicast sweep run
// side by side; the fixed list (fixed_receivers.h) replaces both. Any thread.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/locked.h"
#include "src/cast/discovery/device_info.h"

namespace qv::cast {

class CastDiscovery {
public:
    // `hints` are further addresses to sweep. Does nothing when it runs already. Fails with "mdns: …".
    Result<> start(std::span<const std::string> hints);
    // Forgets all that was found.
    void stop_cast_discovery() { running_.set(nullptr); }

    // Sorted by name. A receiver that both searches know is listed once, as mDNS describes it.
    std::vector<CastDeviceInfo> devices() const;

private:
    struct Running;
    platform::Locked<std::shared_ptr<Running>> running_;
};

}  // namespace qv::cast
