// The maker's announcements: a signed feed on the update server, and the pictures that it lists.
//
//     auto announcements = Announcements(services, data_folder);
//     QV_CO_TRY(AnnouncementView view, co_await announcements.fetch_announce_feed("2.0.0"));
//
// A feed that is missing, unreachable or refused is no failure: feed_cache.h says what is answered then. A
// build without an update server answers at once, and touches neither disk nor network.
//
// Any thread. The tasks own all that they use.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "net/task.h"
#include "src/home/services.h"
#include "src/update/announce/selection.h"

namespace qv::update {

class Announcements {
public:
    Announcements(const home::Services& services, const std::filesystem::path& data_folder);

    // Never uses the network. `version` is the player's.
    net::Task<Result<AnnouncementView>> read_cached_announcements(std::string version) const;

    // Of fetches that overlap, the one that was called last decides what is kept.
    net::Task<Result<AnnouncementView>> fetch_announce_feed(std::string version) const;

    // A picture that the cached feed lists under this SHA-256, in base64. Fails with "host not allowed", "not
    // in the verified feed", "HTTP 404 Not Found", "too large", "checksum" or the HTTP client's sentence.
    net::Task<Result<std::string>> fetch_announce_media(std::string url, std::string digest) const;

    struct State;

private:
    std::shared_ptr<State> state_;  // null without an update server
};

}  // namespace qv::update
