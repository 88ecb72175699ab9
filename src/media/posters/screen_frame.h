// Makes the frame on the screen a poster.
//
// The interface asks for a path, has mpv write a screenshot there, and then saves or discards it. Any thread.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/locked.h"
#include "src/media/posters/poster_cache.h"

namespace qv::media {

class ScreenFrame {
public:
    struct Pending {
        std::filesystem::path path;
        CacheGeneration began;
    };

    // `timeout` is how long mpv may take to write the file.
    ScreenFrame(std::filesystem::path folder, PosterCache& posters,
                std::chrono::milliseconds timeout = std::chrono::seconds(5))
        : folder_(std::move(folder)), posters_(posters), timeout_(timeout) {}

    // A new path for the screenshot. Deletes the files of earlier ones.
    std::filesystem::path new_path();

    // Blocks until the file is complete; false after the timeout.
    bool wait_until_written() const;

    // The latest screenshot. To be taken when saving is asked for: the next one may show another film.
    std::optional<Pending> pending() const { return pending_.get(); }

    // Waits likewise, and deletes the file whatever happens. False when the frame is blank, or the source is
    // private or has been forgotten since new_path.
    Result<bool> save_as_poster(const std::optional<Pending>& pending, std::string_view id,
                                std::string_view source);

    void discard() const;
    // Deletes all screenshots, those of other processes too.
    void sweep_poster_frame_files() const;

private:
    Result<std::string> wait_for_poster_frame(const std::filesystem::path& path) const;
    Result<bool> save(const Pending& pending, std::string_view id, std::string_view source);

    const std::filesystem::path folder_;
    PosterCache& posters_;
    const std::chrono::milliseconds timeout_;
    std::atomic<std::uint64_t> counter_{0};
    platform::Locked<std::optional<Pending>> pending_;
};

}  // namespace qv::media
