// The storyboard, posters, fingerprints and subtitles of one cache folder, and forgetting across all of them.
//
// The program has one, which src/app/ hands to whoever needs it. Making it costs nothing: no disk, no thread,
// no library. Any thread.
#pragma once

#include <cstddef>
#include <deque>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "platform/locked.h"
#include "src/media/cache/cache_store.h"
#include "src/media/cache/moved_films.h"
#include "src/media/intro/fingerprint_cache.h"
#include "src/media/posters/poster_maker.h"
#include "src/media/posters/screen_frame.h"
#include "src/media/private_media.h"
#include "src/media/subtitles/subtitle_cache.h"
#include "src/media/thumbs/storyboard.h"

namespace qv::media {

struct MediaServices {
    explicit MediaServices(const std::filesystem::path& cache_folder);

    // Forgetting deletes files, and refuses those that work which is under way would write later. It blocks
    // on the disk but never waits for a decode; what the storyboard has in memory stays.

    // One film's storyboard and fingerprints. Posters go by their ids (PosterCache::forget); the viewer has
    // chosen the subtitles, and deletes them one by one.
    void forget_cached_thumbs_and_fingerprints(const std::string& source);
    // For a torrent's file or folder that is removed or moved. In spite of its name it deletes no thumbnails:
    // of what is on the disk, only fingerprints and copies for receivers go.
    void forget_thumbs_for_source(const std::filesystem::path& path);
    // These two return how many storyboards were deleted.
    std::size_t forget_under(const std::string& folder);
    // That everything is private for the time being (`all`) deletes nothing.
    std::size_t forget_private(PrivateMediaList list);
    void clear();

    // The one in use.
    Storyboard& storyboard();
    // The same, for a request. When another film's disk has fallen silent while the storyboard reads it, that
    // one is left behind, and a new one is in use. What was requested of one is to be fetched from the same.
    Storyboard& storyboard_for(const std::string& source);
    // Storyboard::start for what was requested of `board`. If that is left behind meanwhile, the new one does
    // it.
    Result<> start_storyboard(Storyboard& board, Storyboard::Request request, double duration);
    // Storyboard::stop_thread for every start so far, whichever one it was requested of.
    void stop_storyboard();

    // Deletes what was made of films for receivers. Set by src/app/, before anybody forgets anything.
    std::function<void(const SourceFilter&, const FileFilter&)> forget_copies;
    // Deletes the places in private films ("watch later"). Likewise.
    std::function<void(const SourceFilter&, const FileFilter&)> forget_places;

    CacheStore store;
    ThumbCache thumbs{store};
    PosterCache posters{store};
    FingerprintCache fingerprints{store};
    SubtitleCache subtitles{store};
    PosterMaker poster_maker{posters, thumbs};
    ScreenFrame screen_frame{store.root(), posters};

private:
    std::size_t remove_named(const SourceFilter& filter);
    std::size_t remove_moved(const FileFilter& is_of_moved_film);

    platform::Locked<std::deque<Storyboard>> storyboards_;  // the last one is in use
};

}  // namespace qv::media
