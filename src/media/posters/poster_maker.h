// Makes posters of local films: one frame, decoded within a strict time and read budget.
//
// A request with an id files its picture, and a film that gives none is not tried again until it changes. A
// request without one leaves no trace. Any thread; each call blocks.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "platform/locked.h"
#include "src/media/decode/picture.h"
#include "src/media/posters/poster_cache.h"
#include "src/media/thumbs/thumb_cache.h"

namespace qv::media {

struct PosterRequest {
    std::string id;  // may be empty
    std::string source;
    double position = 0;  // in seconds
    // The cache generation at which the poster was wanted, if that was earlier than now.
    std::optional<CacheGeneration> epoch;
};

struct PosterLimits {
    std::chrono::milliseconds timeout{1500};
    std::uint64_t read_budget = std::uint64_t{64} << 20;  // between two packets
};

class PosterMaker {
public:
    PosterMaker(PosterCache& posters, ThumbCache& thumbs, PosterLimits limits = {})
        : posters_(posters), thumbs_(thumbs), limits_(limits) {}

    // 320 pixels wide at most. A cell of the film's storyboard serves where there is one, and is not filed.
    Result<Picture> capture_poster_frame(const PosterRequest& request);

    // `width` is that of a 16:9 box, held between 64 and 960; 0 means the largest.
    Result<Picture> capture_wide_poster(const PosterRequest& request, std::uint32_t width);
    // The stored poster of an id; with a width of 0, exactly as stored.
    Result<Picture> saved_poster(std::string_view id, std::uint32_t width);

private:
    Result<Picture> decode_and_file_poster(const PosterRequest& request, const PosterFileKey& key,
                                           std::uint32_t width);
    void file_decoded_poster(const PosterRequest& request, ByteView jpeg, const CacheJob& job);
    void remember_posterless_file(std::string_view id, const PosterFileKey& key, const CacheJob& job);

    PosterCache& posters_;
    ThumbCache& thumbs_;
    const PosterLimits limits_;
    platform::Locked<std::set<PosterFileKey>> budget_exhausted_files_;
};

}  // namespace qv::media
