// How far an update has come in this process. Nothing of it is stored.
//
//     idle -> checking -> available -> downloading -> preparing -> ready
//
// A check that finds nothing newer returns to idle. A check or a download may end in failed, from where both
// can begin again. Whoever has begun one ends it; the phase keeps all others out meanwhile. Any thread.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "base/json.h"
#include "platform/updater.h"
#include "src/update/download/download_plan.h"

namespace qv::update {

enum class UpdatePhase { idle, checking, available, downloading, preparing, ready, failed };

struct UpdateSnapshot {
    UpdatePhase phase = UpdatePhase::idle;
    std::optional<std::string> version;  // of the release that was found
    std::optional<std::string> notes;
    std::optional<int> percent;  // while downloading, and 100 when ready
    std::optional<std::string> error;
    bool portable = false;

    JsonObject to_json() const;
};

class UpdateState {
public:
    UpdateSnapshot snapshot() const;

    // False while a check or a download is under way, and once an update is ready.
    bool begin_check();
    void set_portable(bool portable);
    void finish_check(std::optional<platform::Update> found);

    // What to download; nothing unless a release was found and the phase is available or failed. Deltas that
    // have failed before are left out, so that the full package is resumed.
    std::optional<platform::Update> start_download();
    void begin_file(const platform::UpdatePackage& package);
    void report_bytes(std::uint64_t bytes_in_file);
    void finish_file(const platform::UpdatePackage& package);
    // In place of the three above, for a source that counts by itself.
    void report_percent(int percent);
    void finish_download();

    // Ends a check or a download. The release that was found before stays.
    void set_failed(std::string error);

    // The full package of the release that was found last.
    std::optional<platform::UpdatePackage> target() const;

private:
    void show_progress(std::uint64_t bytes_in_file);  // with the mutex held

    mutable std::mutex mutex_;  // guards all that follows
    UpdatePhase phase_ = UpdatePhase::idle;
    int percent_ = 0;
    std::string error_;
    bool portable_ = false;
    std::optional<platform::Update> release_;
    DownloadPlan plan_;
    std::optional<std::string> full_download_version_;  // the last whose deltas have failed
};

}  // namespace qv::update
