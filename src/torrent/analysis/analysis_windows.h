// The parts of an episode that the search for its intro or credits reads, and getting them downloaded first.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "src/media/intro/fingerprint.h"
#include "src/torrent/state/file_progress.h"
#include "src/torrent/state/open_torrents.h"

namespace qv::torrent {

// The bytes that hold the sound window if the bit rate is about even, and both ends of the file, where
// containers have their index. Ascending, and none touches the next; none without a size or a duration.
std::vector<ByteRange> analysis_windows(std::uint64_t size, double duration, media::SoundWindow sound);

// A file of which only the windows may be read.
struct WindowFile {
    std::filesystem::path path;
    std::vector<ByteRange> windows;
    std::uint64_t size = 0;
};

struct WindowRequest {
    std::string info_hash;  // of an open torrent, in either case
    std::uint64_t index = 0;
    double duration = 0;  // in seconds
    media::SoundWindow sound = media::SoundWindow::opening;
};

// Nothing unless all windows are downloaded. Does not wait.
std::optional<WindowFile> downloaded_window_file(const OpenTorrents& torrents, const WindowRequest& request);

// Selects the file and keeps a stream at the first missing piece of the windows, until there is none. Nothing
// when the torrent is closed, or when `should_stop`, which is asked at least once a second, says so.
net::Task<Result<std::optional<WindowFile>>> prefetch_file_window(std::shared_ptr<OpenTorrents> torrents,
                                                                  WindowRequest request,
                                                                  std::function<bool()> should_stop);

}  // namespace qv::torrent
