#include "src/update/download/download_plan.h"

#include <algorithm>

namespace qv::update {

DownloadPlan::DownloadPlan(const platform::Update& update) {
    for (const platform::UpdatePackage& delta : update.deltas)
        files_.push_back({delta.file_name, delta.size});
    if (files_.empty()) files_.push_back({update.target.file_name, update.target.size});
}

bool DownloadPlan::includes(std::string_view file_name) const {
    return std::ranges::find(files_, file_name, &PlannedFile::name) != files_.end();
}

void DownloadPlan::begin_file(const platform::UpdatePackage& package) {
    if (includes(package.file_name)) return;
    std::erase_if(files_, [](const PlannedFile& file) { return !file.finished; });
    files_.push_back({package.file_name, package.size});
}

void DownloadPlan::finish_file(std::string_view file_name) {
    const auto file = std::ranges::find(files_, file_name, &PlannedFile::name);
    if (file != files_.end()) file->finished = true;
}

bool DownloadPlan::is_complete_with(std::uint64_t bytes) const {
    if (total_bytes() == 0) return std::ranges::all_of(files_, &PlannedFile::finished);
    return finished_bytes() + bytes >= total_bytes();
}

int DownloadPlan::advance_percent(std::uint64_t bytes) {
    if (const Sum total = total_bytes(); total > 0) {
        const Sum percent = std::min<Sum>((finished_bytes() + bytes) * 100 / total, max_download_percent);
        last_percent_ = std::max(last_percent_, static_cast<int>(percent));
    }
    return last_percent_;
}

DownloadPlan::Sum DownloadPlan::total_bytes() const {
    Sum sum = 0;
    for (const PlannedFile& file : files_) sum += file.size;
    return sum;
}

DownloadPlan::Sum DownloadPlan::finished_bytes() const {
    Sum sum = 0;
    for (const PlannedFile& file : files_) sum += file.finished ? file.size : 0;
    return sum;
}

}  // namespace qv::update
