#include "src/update/state/update_state.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/json_record.h"
#include "src/update/feed/delta_chain.h"

namespace qv::update {

using enum UpdatePhase;

JsonObject UpdateSnapshot::to_json() const {
    constexpr std::array names{"idle",      "checking", "available", "downloading",
                               "preparing", "ready",    "failed"};
    return {{"phase", names.at(static_cast<std::size_t>(phase))},
            {"version", qv::to_json(version)},
            {"notes", qv::to_json(notes)},
            {"percent", qv::to_json(percent)},
            {"error", qv::to_json(error)},
            {"portable", portable}};
}

UpdateSnapshot UpdateState::snapshot() const {
    const std::scoped_lock lock(mutex_);
    UpdateSnapshot snapshot{.phase = phase_, .portable = portable_};
    if (release_) snapshot.version = release_->target.version;
    if (release_ && !release_->target.notes_markdown.empty())
        snapshot.notes = release_->target.notes_markdown;
    if (phase_ == downloading) snapshot.percent = percent_;
    if (phase_ == ready) snapshot.percent = 100;
    if (phase_ == failed) snapshot.error = error_;
    return snapshot;
}

bool UpdateState::begin_check() {
    const std::scoped_lock lock(mutex_);
    if (phase_ != idle && phase_ != available && phase_ != failed) return false;
    phase_ = checking;
    return true;
}

void UpdateState::set_portable(bool portable) {
    const std::scoped_lock lock(mutex_);
    portable_ = portable;
}

void UpdateState::finish_check(std::optional<platform::Update> found) {
    const std::scoped_lock lock(mutex_);
    release_ = std::move(found);
    phase_ = release_ ? available : idle;
}

std::optional<platform::Update> UpdateState::start_download() {
    const std::scoped_lock lock(mutex_);
    if (!release_ || (phase_ != available && phase_ != failed)) return std::nullopt;
    auto update = full_download_version_ == release_->target.version ? without_deltas(*release_) : *release_;
    plan_ = DownloadPlan(update);
    phase_ = downloading;
    percent_ = 0;
    return update;
}

void UpdateState::begin_file(const platform::UpdatePackage& package) {
    const std::scoped_lock lock(mutex_);
    if (package.is_full() && !plan_.includes(package.file_name)) full_download_version_ = package.version;
    plan_.begin_file(package);
    show_progress(0);
}

void UpdateState::report_bytes(std::uint64_t bytes_in_file) {
    const std::scoped_lock lock(mutex_);
    show_progress(bytes_in_file);
}

void UpdateState::finish_file(const platform::UpdatePackage& package) {
    const std::scoped_lock lock(mutex_);
    plan_.finish_file(package.file_name);
    show_progress(0);
}

void UpdateState::show_progress(std::uint64_t bytes_in_file) {
    phase_ = plan_.is_complete_with(bytes_in_file) ? preparing : downloading;
    if (phase_ == downloading) percent_ = plan_.advance_percent(bytes_in_file);
}

void UpdateState::report_percent(int percent) {
    const std::scoped_lock lock(mutex_);
    percent_ = std::clamp(percent, percent_, max_download_percent);
}

void UpdateState::finish_download() {
    const std::scoped_lock lock(mutex_);
    phase_ = ready;
}

void UpdateState::set_failed(std::string error) {
    const std::scoped_lock lock(mutex_);
    phase_ = failed;
    error_ = std::move(error);
}

std::optional<platform::UpdatePackage> UpdateState::target() const {
    const std::scoped_lock lock(mutex_);
    if (!release_) return std::nullopt;
    return release_->target;
}

}  // namespace qv::update
