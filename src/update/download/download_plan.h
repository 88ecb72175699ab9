// The files that an update is expected to fetch, and one percentage for them all.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/updater.h"

namespace qv::update {

class DownloadPlan {
public:
    DownloadPlan() = default;
    // Its deltas or, when it has none, its full package.
    explicit DownloadPlan(const platform::Update& update);

    bool includes(std::string_view file_name) const;

    // A file that was not planned takes the place of all unfinished ones: the full package after a failed
    // delta.
    void begin_file(const platform::UpdatePackage& package);
    void finish_file(std::string_view file_name);

    // Both count the finished files and so many bytes of the current one.
    bool is_complete_with(std::uint64_t bytes) const;
    int advance_percent(std::uint64_t bytes);  // never falls, and stops at 99

private:
    struct PlannedFile {
        std::string name;
        std::uint64_t size = 0;
        bool finished = false;
    };
    using Sum = __uint128_t;  // the sizes are the feed's

    Sum total_bytes() const;
    Sum finished_bytes() const;

    std::vector<PlannedFile> files_;
    int last_percent_ = 0;
};

// An update shows 100 only when it is ready.
inline constexpr int max_download_percent = 99;

}  // namespace qv::update
