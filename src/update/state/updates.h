// The player's updates: checking for one, downloading it, and handing it to the helper that installs it once
// this process has ended (platform/updater.h).
//
//     if (updates->check_for_update().phase == UpdatePhase::available) updates->start_download();
//     …                                        // until snapshot() says ready
//     QV_TRY(updates->apply_update_now());     // or nothing: apply_update_at_quit() does it then
//     updates->post_close_for_update();
//
// It has a thread only while it downloads. Any thread may call it, except the runtime's workers. A guest
// window leaves updates to the first player: it checks, downloads and applies nothing.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "platform/locked.h"
#include "platform/updater.h"
#include "src/home/folders.h"
#include "src/home/logs/updater_log.h"
#include "src/home/services.h"
#include "src/update/feed/source_hint.h"
#include "src/update/state/update_state.h"

namespace qv::update {

struct UpdateSettings {
    home::Services services;
    std::function<void()> close_window;  // only asks, so that the usual exit follows

    // What tests replace.
    std::function<void(std::string_view)> log = home::append_update_log;
    std::function<bool()> installed_layout_present = home::installed_layout_present;
    std::function<Result<platform::Installation>()> installation = platform::Installation::own;
    std::chrono::milliseconds retry_pause{1000};
};

// Owned by a shared_ptr, which its threads share.
class Updates : public std::enable_shared_from_this<Updates> {
public:
    explicit Updates(UpdateSettings settings) : settings_(std::move(settings)) {}

    UpdateSnapshot snapshot() const { return state_.snapshot(); }

    // Blocks until the feed is read, and returns the state after that. Returns at once when there is no feed,
    // a check or a download is under way, or an update is ready.
    UpdateSnapshot check_for_update();

    // Downloads the release that was found, if any, on a thread of its own.
    void start_download();

    // Starts the helper, which waits for this process to end, installs the update and starts the player
    // again. After a failure nothing is started.
    Result<> apply_update_now();
    // The same for a restart that was asked for anyway. False: the caller restarts by itself.
    bool apply_update_for_restart();
    void post_close_for_update() const;

    // For the exit: an update that is ready and has no helper yet gets one, which starts nothing afterwards.
    void apply_update_at_quit();

    // With QVUI_UPDATE_DELAY: after so many seconds a thread checks, downloads, applies and closes the
    // window.
    void start_delayed_update();
    // The same at once, on this thread. For a start that failed, too: only a newer version can mend that.
    void update_unattended();
    // The helper could not install an update just before this process began. Trying again unasked would close
    // the window every time, so both wait for the next start.
    void note_failed_update() { follows_failed_update_ = true; }

private:
    std::optional<std::string> feed_location() const;
    Result<std::unique_ptr<platform::Updater>> open_update_manager();

    Result<std::optional<platform::Update>> find_update(const std::string& location);
    void download_available_update(const platform::Update& update);

    std::optional<platform::UpdatePackage> ready_package() const;
    Result<> hand_to_updater(const platform::UpdatePackage& package, platform::AfterUpdate after);

    // Runs a check or a download. Whichever way it fails, the phase is failed afterwards.
    void run_step(std::string_view name, const std::function<Result<>()>& step);

    const UpdateSettings settings_;
    UpdateState state_;
    platform::Locked<std::optional<UpdateHost>> update_host_hint_;
    std::atomic<bool> handed_to_updater_ = false;
    std::atomic<bool> follows_failed_update_ = false;
};

}  // namespace qv::update
