// Finds an episode's end credits, so that the viewer can skip them.
//
// An ending whose sound a neighbouring episode shares decides where they begin. Otherwise they are a run of
// dark pictures near the end, from where the dialogue of the subtitles stops.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "src/media/disk_wait.h"
#include "src/media/intro/shared_intro.h"

namespace qv::media {

struct CreditsRequest {
    std::string path;
    std::vector<std::filesystem::path> subtitles;  // the film's own text streams are read anyway
    std::vector<std::string> neighbours;           // other episodes; the first that shares an ending counts
    std::shared_ptr<DiskWatch> disk = std::make_shared<DiskWatch>();  // of whoever waits for the answer
};

// Blocks, in background mode, for the comparisons and then for at most 15 s. Any thread.
Result<std::optional<TimeRange>> find_credits_start(FingerprintCache& cache, const CreditsRequest& request,
                                                    CacheGeneration began);

}  // namespace qv::media
