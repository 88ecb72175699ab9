// Finds the intro or the credits of an episode that is still downloading, by comparing its sound with that of
// other episodes. It waits only for the parts that are compared; the files go on downloading.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/media/intro/shared_intro.h"
#include "src/torrent/analysis/analysis_windows.h"

namespace qv::media {
struct MediaServices;
}

namespace qv::torrent {

struct FileIndex {
    std::uint64_t value = 0;
};

}  // namespace qv::torrent

template <>
struct qv::JsonForm<qv::torrent::FileIndex> {
    static bool read(JsonReader& reader, const Json& from, torrent::FileIndex& to);
    static Json write(torrent::FileIndex index) { return index.value; }
};

namespace qv::torrent {

// A file of an open torrent.
struct FileRef {
    std::string info_hash;
    FileIndex index;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&FileRef::info_hash>("infoHash"),
        json_field<&FileRef::index>("index"),
    };
};

struct SkipRequest {
    media::SoundWindow sound = media::SoundWindow::opening;  // the intro, or the credits
    FileRef file;
    // Only the first is ever fetched. Credits are also sought in those that are downloaded.
    std::vector<FileRef> others;
    double duration = 0;  // of the episode, in seconds
    bool ahead = false;   // after the intro, fetch in the background what the credits will need
};

// Any thread; the object outlives the tasks that it returns.
class SkipSearch {
public:
    using Found = Result<std::optional<media::TimeRange>>;

    SkipSearch(std::shared_ptr<OpenTorrents> torrents, std::shared_ptr<media::MediaServices> media)
        : torrents_(std::move(torrents)), media_(std::move(media)) {}

    // Finds nothing when the download takes over ten minutes, or a newer search begins meanwhile.
    net::Task<Found> find(SkipRequest request);

private:
    using StopTest = std::function<bool()>;

    StopTest begin_search();
    net::Task<Found> compare_with_first(SkipRequest request, WindowFile episode, StopTest should_stop,
                                        media::CacheGeneration began);

    std::shared_ptr<OpenTorrents> torrents_;
    std::shared_ptr<media::MediaServices> media_;
    std::shared_ptr<std::atomic<std::uint64_t>> generation_ = std::make_shared<std::atomic<std::uint64_t>>(0);
};

}  // namespace qv::torrent
