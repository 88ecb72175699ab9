// A live conversion: ffmpeg writes HLS segments, or one growing file, while a receiver already plays them.
//
//     const auto job = std::make_shared<ConversionJob>(settings);
//     job->start_run(0);
//     if (co_await job->wait_for_segment(57, Restart::allowed) == SegmentWait::ready) …
//     job->stop_conversion_job();
//
// The work is done in runs. Each is one ffmpeg that converts from a segment up to the next one that exists;
// a newer run supersedes the older. After a failure no run starts any more. Any thread may use a job.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "net/task.h"
#include "platform/clock.h"
#include "platform/locked.h"
#include "platform/processes.h"
#include "src/media/ffmpeg/job_arguments.h"

namespace qv::media {

// How often those who wait for a job's output look at its folder.
inline constexpr std::chrono::milliseconds output_poll_interval{80};
// How long they wait for it.
inline constexpr std::chrono::seconds output_timeout{25};

// When the watchdog ends a run.
struct JobLimits {
    std::chrono::milliseconds stall_timeout = std::chrono::seconds(30);
    std::chrono::milliseconds disk_check_interval = std::chrono::seconds(5);
    std::uint64_t min_free_bytes = 256 << 20;
};

struct JobProgress {
    bool running = false;     // a run is planned or at work
    bool progressed = false;  // that run has converted something
    double speed = 0;         // 2 is twice as fast as the film
    // Why the job has stopped for good: "canceled", "no_ffmpeg", "encoder_failed", "no_space" or "stalled".
    std::optional<std::string> failure;
    // What the output lacks of the film, although ffmpeg has succeeded. The rest can still be had.
    std::optional<std::string> shortfall;
};

enum class Restart : std::uint8_t { forbidden, allowed };
enum class SegmentWait : std::uint8_t {
    ready,
    never,    // beyond the film, or the job has stopped
    not_yet,  // timed out, or out of reach without a restart
};

class ConversionJob : public std::enable_shared_from_this<ConversionJob> {
public:
    explicit ConversionJob(JobSettings settings, JobLimits limits = {})
        : settings_(std::move(settings)), limits_(limits) {}

    const JobSettings& settings() const { return settings_; }
    JobProgress progress() const { return state_.get().progress; }

    // Starts a run at the segment, on a thread of its own. Does nothing once the job has stopped.
    void start_run(std::uint64_t segment);

    // Waits until the segment is on the disk. When the current run will not reach it soon, starts one there;
    // at most once, and not after somebody else has. The caller keeps the job alive.
    net::Task<SegmentWait> wait_for_segment(std::uint64_t segment, Restart restart);

    // Stops the job for good and kills its ffmpeg, without waiting.
    void cancel();
    // The same; then blocks until ffmpeg has ended and the output folder is deleted. One that reads from a
    // silent disk ends only when that answers: after three seconds it is left to itself, with its folder.
    void stop_conversion_job();

private:
    struct RunPlan {
        std::uint64_t run_id = 0;
        std::uint64_t start_segment = 0;
        std::uint64_t end_segment = 0;  // exclusive
        double start_s = 0;
    };
    struct RunState {
        JobProgress progress;
        std::uint64_t run_id = 0;
        std::optional<platform::Process> child;
        std::uint64_t first_segment = 0;
        std::uint64_t end_segment = 0;   // exclusive
        std::uint64_t next_missing = 0;  // the run's first segment not yet seen on the disk
        std::int64_t converted_us = -1;
        std::uint64_t frames = 0;  // converted
        std::uint64_t dropped_frames = 0;
        // A gap is where frames are dropped and none is converted. Unset until its first report.
        std::optional<std::uint64_t> dropped_before_gap;
        std::uint64_t longest_gap = 0;  // in dropped frames
        platform::Clock::time_point last_progress;

        bool is_current(std::uint64_t id) const { return run_id == id && !progress.failure; }
    };

    std::optional<RunPlan> plan_job_restart(RunState& state, std::uint64_t segment) const;
    bool will_reach_soon(RunState& state, std::uint64_t segment) const;
    void spawn_ffmpeg_job_thread(const RunPlan& plan);
    void run_ffmpeg_job(const RunPlan& plan);
    // Not held when the last run's ffmpeg has been killed and still waits for a silent disk.
    std::unique_lock<std::mutex> wait_for_turn();
    void note_progress(std::uint64_t run_id, std::string_view line);
    std::optional<std::string> find_shortfall() const;
    std::optional<std::string> watch_conversion_job(const platform::Process& child) const;
    bool is_disk_full() const;
    bool finish_job_run(std::uint64_t run_id, std::optional<std::string> failure,
                        std::optional<std::string> shortfall = {});

    const JobSettings settings_;
    const JobLimits limits_;
    // Makes runs take turns at the folder: held for as long as a run's ffmpeg lives. Taken before state_.
    std::mutex run_lock_;
    platform::Locked<RunState> state_;
};

}  // namespace qv::media
