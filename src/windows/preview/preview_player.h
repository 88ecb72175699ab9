// Answers hovers with the exact frame, from a core of its own, while the film plays on.
//
//     auto layer = PreviewPlayer::install(*player, data_folder);
//     window.provide_layer("preview", [layer] { return PreviewLayer::host_layer(layer); });
//
// At most one core is open ("parked"). It serves while source, width, colours, crop and the like stay, and
// closes after 6 s without a hover. A request that comes while a core opens is refused. Errors that concern
// one request and not the film begin with "this hover: ". A kind of file that has proved too costly gets an
// exact frame only for a request that insists.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "platform/locked.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/preview/core_closer.h"
#include "src/windows/preview/cost_meter.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::windows {

class PreviewPlayer : public PreviewHost {
public:
    // Makes one the player's, before its first core. Starts no thread and reads no file.
    static std::shared_ptr<PreviewLayer> install(PlayerState& player, std::filesystem::path data_folder);

    PreviewPlayer(PlayerState& player, std::filesystem::path data_folder);

    Result<double> show(const PreviewRequest& request, const LayerTarget& target, Mpv& playback) override;
    void set_option(const std::string& name, const std::string& value) override;
    std::stop_token film() override { return film_.get().get_token(); }
    // Waits 2 s at most for the core to close.
    void release() override;

private:
    // What a core was opened for.
    struct CoreKey {
        std::string source;
        std::int64_t width = 0;
        LayerTarget display;
        std::string crop;
        std::string aspect;
        std::string rotation;
        std::string picture = "auto";  // its track
        bool grows = false;
        bool operator==(const CoreKey&) const = default;
    };
    struct Hover;

    Result<double> show_frame(const PreviewRequest& request, const LayerTarget& target, const Mpv& playback);
    Result<Hover> describe(const PreviewRequest& request, const LayerTarget& target, const Mpv& playback);
    std::optional<double> keyframe_gap(const std::string& path, const std::stop_token& cancel);
    void load_verdicts();
    Result<std::shared_ptr<PreviewCore>> core_for(Hover& hover, const Mpv& playback);
    Result<std::shared_ptr<PreviewCore>> open_core(const Hover& hover, const Mpv& playback,
                                                   bool software_only);
    Result<double> seek(const Hover& hover, const std::shared_ptr<PreviewCore>& core, const Mpv& playback);
    Result<ExactFrame> frame_in_call_order(const PreviewRequest& request, double shift, PreviewCore& core);
    void run_idle(const CoreTask& task);

    // With mutex_ held.
    Result<> consult_verdict(Hover& hover, const DropSample& sample);
    void note_failure(const Hover& hover);
    void judge(bool final);
    void tick();
    void wake_idle_thread() const;

    PlayerState& player_;
    const std::filesystem::path data_folder_;
    const std::shared_ptr<PreviewLayer> layer_ = std::make_shared<PreviewLayer>();
    const std::shared_ptr<CoreCloser> closer_ = std::make_shared<CoreCloser>(layer_);
    const std::shared_ptr<KindVerdicts> known_kinds_ = std::make_shared<KindVerdicts>();
    std::atomic<std::int64_t> last_frame_ms_ = 0;
    platform::Locked<std::stop_source> film_;  // stopped and replaced by each release

    // Held over single properties of a preview's core and the verdicts' file; never over an opening, seek or
    // close, nor over a question to playback, which may be waiting for a silent disk.
    std::mutex mutex_;
    const Mpv* playback_ = nullptr;  // the idle thread's handle on playback, while it runs
    DropSample drops_;               // as playback has last told that thread
    std::shared_ptr<PreviewCore> parked_;
    CoreKey parked_key_;
    std::optional<std::string> opened_part_;  // the core's, of a film that was still arriving
    std::uint64_t newest_order_ = 0;          // of the requests that a core was asked for
    bool opening_ = false;
    bool software_only_ = false;
    std::optional<platform::Clock::time_point> last_use_;
    double budget_ms_ = 0;
    std::string failed_source_;
    int failures_ = 0;  // of that source, in a row
    std::string gap_source_;
    std::optional<double> gap_;
    std::optional<VerdictStore> verdicts_;
    bool verdicts_in_memory_ = false;  // the way of drawing that they were loaded for
    CostMeter meter_;
};

}  // namespace qv::windows
