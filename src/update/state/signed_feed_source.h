// A feed on a web server, as the updater's source of packages. It serves one check or one download, and
// reports the bytes that arrive straight to the state.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/signature.h"
#include "platform/updater.h"
#include "src/home/services.h"
#include "src/update/feed/source_hint.h"
#include "src/update/state/update_state.h"

namespace qv::update {

class SignedFeedSource final : public platform::UpdateSource {
public:
    struct Settings {
        std::string location;
        std::vector<Ed25519Key> keys;
        std::optional<UpdateHost> hint;
        std::chrono::milliseconds retry_pause{};
    };

    // The services and the state outlive it.
    SignedFeedSource(const home::Services& services, UpdateState& state, Settings settings)
        : services_(services), state_(state), settings_(std::move(settings)) {}

    // The feed is fetched once; later calls get the same entries.
    Result<std::vector<platform::UpdatePackage>> packages(const std::string& channel,
                                                          const std::string& package_id) override;
    Result<> download(const platform::UpdatePackage& package, const std::filesystem::path& to,
                      const std::function<void(int percent)>& progress) override;

private:
    const home::Services& services_;
    UpdateState& state_;
    const Settings settings_;
    std::optional<std::vector<platform::UpdatePackage>> verified_feed_entries_;
};

}  // namespace qv::update
