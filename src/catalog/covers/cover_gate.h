// Whether the movie database may hear of a film at all. Every look-up of a cover asks here first.
#pragma once

#include <atomic>
#include <filesystem>
#include <string_view>

#include "base/result.h"

namespace qv::catalog {

// Any thread.
class CoverGate {
public:
    // `torrents_folder` is the default folder of src/torrent/dirs/roots.h.
    explicit CoverGate(std::filesystem::path torrents_folder)
        : torrents_folder_(std::move(torrents_folder)) {}

    // The viewer's switch; off at every start.
    void allow(bool on) { covers_allowed_ = on; }

    // Fails with "cover_off"; with "cover_source" for what is neither a file nor a torrent; with
    // "cover_private" for what is private or may be (src/catalog/film_privacy.h). Blocks on the disk.
    Result<> check_cover_source(std::string_view source) const;

private:
    std::filesystem::path torrents_folder_;
    std::atomic<bool> covers_allowed_ = false;
};

}  // namespace qv::catalog
