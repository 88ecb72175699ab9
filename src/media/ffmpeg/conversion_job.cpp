#include "src/media/ffmpeg/conversion_job.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "net/timer.h"
#include "platform/file_tree.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/retry.h"
#include "platform/threads.h"

namespace qv::media {

namespace {

constexpr std::chrono::milliseconds watchdog_tick{500};
constexpr std::chrono::seconds end_timeout{3};
constexpr std::chrono::milliseconds end_poll_interval{10};
// Waiting for so many segments is better than starting ffmpeg anew.
constexpr std::uint64_t max_segments_ahead = 6;

// The factor of a progress line "speed=1.52x".
std::optional<double> progress_speed(std::string_view line) {
    if (!line.starts_with("speed=")) return std::nullopt;
    std::string_view value = trim(line.substr(line.find('=') + 1));
    while (value.ends_with('x')) value.remove_suffix(1);
    return parse_decimal(value);
}

// The number of a progress line such as "frame=12".
std::optional<std::uint64_t> progress_count(std::string_view line, std::string_view key) {
    if (!line.starts_with(key)) return std::nullopt;
    return parse_number<std::uint64_t>(trim(line.substr(key.size())));
}

}  // namespace

void ConversionJob::start_run(std::uint64_t segment) {
    const auto plan = state_.with([&](RunState& state) { return plan_job_restart(state, segment); });
    if (plan) spawn_ffmpeg_job_thread(*plan);
}

net::Task<SegmentWait> ConversionJob::wait_for_segment(std::uint64_t segment, Restart restart) {
    if (segment >= settings_.segment_count) co_return SegmentWait::never;
    const auto deadline = net::time_after(output_timeout);
    const std::uint64_t first_run_id = state_.get().run_id;
    for (;;) {
        std::optional<RunPlan> plan;
        const auto verdict = state_.with([&](RunState& state) -> std::optional<SegmentWait> {
            // Under the lock, so that the run cannot write it and end between this look and the next lines.
            if (job_segment_exists(settings_.output_dir, segment)) return SegmentWait::ready;
            if (state.progress.failure) return SegmentWait::never;
            if (will_reach_soon(state, segment)) return std::nullopt;
            if (restart == Restart::forbidden) return SegmentWait::not_yet;
            if (state.run_id == first_run_id) plan = plan_job_restart(state, segment);
            return std::nullopt;
        });
        if (verdict) co_return *verdict;
        if (plan) spawn_ffmpeg_job_thread(*plan);
        if (net::now() >= deadline) co_return SegmentWait::not_yet;
        co_await net::sleep_for(output_poll_interval);
    }
}

void ConversionJob::cancel() {
    state_.with([](RunState& state) {
        state.progress.running = false;
        if (!state.progress.failure) state.progress.failure = "canceled";
        if (state.child) state.child->kill();
    });
}

void ConversionJob::stop_conversion_job() {
    cancel();
    // What stays is swept before the next conversion.
    if (const auto turn = wait_for_turn()) static_cast<void>(platform::remove_tree(settings_.output_dir));
}

std::unique_lock<std::mutex> ConversionJob::wait_for_turn() {
    std::unique_lock turn(run_lock_, std::defer_lock);
    platform::poll_until(end_timeout, end_poll_interval, [&] { return turn.try_lock(); });
    return turn;
}

bool ConversionJob::will_reach_soon(RunState& state, std::uint64_t segment) const {
    while (state.next_missing < state.end_segment &&
           job_segment_exists(settings_.output_dir, state.next_missing)) {
        ++state.next_missing;
    }
    return state.progress.running && segment >= state.first_segment && segment < state.end_segment &&
           segment <= state.next_missing + max_segments_ahead;
}

std::optional<ConversionJob::RunPlan> ConversionJob::plan_job_restart(RunState& state,
                                                                      std::uint64_t segment) const {
    if (state.progress.failure) return std::nullopt;
    std::uint64_t end = settings_.single_file ? settings_.segment_count : segment + 1;
    while (end < settings_.segment_count && !job_segment_exists(settings_.output_dir, end)) ++end;

    RunPlan plan{.run_id = ++state.run_id, .start_segment = segment, .end_segment = end};
    plan.start_s =
        settings_.single_file ? settings_.start_offset : static_cast<double>(segment * segment_seconds);
    state.first_segment = state.next_missing = segment;
    state.end_segment = end;
    state.progress.running = true;
    state.progress.progressed = false;
    state.converted_us = -1;
    state.frames = state.dropped_frames = state.longest_gap = 0;
    state.dropped_before_gap.reset();
    state.last_progress = platform::Clock::now();
    if (const auto superseded = std::exchange(state.child, std::nullopt)) superseded->kill();
    return plan;
}

void ConversionJob::spawn_ffmpeg_job_thread(const RunPlan& plan) {
    const auto started = platform::start_detached_thread(
        "cast-convert", [job = shared_from_this(), plan] { job->run_ffmpeg_job(plan); });
    if (started) return;
    platform::log_line("[cast] conversion failed: {}", started.error().message());
    finish_job_run(plan.run_id, "no_ffmpeg");
}

void ConversionJob::run_ffmpeg_job(const RunPlan& plan) {
    const auto turn = wait_for_turn();  // or without one: a killed ffmpeg writes no more
    if (!state_.get().is_current(plan.run_id)) return;
    const auto started = FfmpegChild::start(
        {.program = settings_.ffmpeg_path,
         .arguments = job_arguments(settings_, plan.start_s, plan.start_segment, plan.end_segment),
         .folder = settings_.output_dir},
        [&](std::string_view line) { note_progress(plan.run_id, line); });
    if (!started) {
        finish_job_run(plan.run_id, "no_ffmpeg");
        return;
    }
    FfmpegChild& child = **started;
    state_.with([&](RunState& state) {
        if (state.is_current(plan.run_id)) {
            state.child = child.process();
        } else {
            child.process().kill();
        }
    });

    auto failure = watch_conversion_job(child.process());
    bool is_recorded = false;
    if (failure) {
        child.process().kill();
        // At once: if it reads from a silent disk, it ends only when that answers.
        is_recorded = finish_job_run(plan.run_id, failure);
    }
    const int exit_code = child.wait();
    if (!failure) {
        if (exit_code != 0) failure = "encoder_failed";
        // The disk may fill between two checks, and ffmpeg may take that for success.
        if (child.ran_out_of_space() || is_disk_full()) failure = "no_space";
        const auto shortfall = failure ? std::nullopt : find_shortfall();
        if (shortfall) platform::log_warn("cast", "a conversion lacks a part: {}", *shortfall);
        is_recorded = finish_job_run(plan.run_id, failure, shortfall);
    }
    if (!is_recorded) {
        if (state_.get().run_id == plan.run_id) platform::log_line("[cast] conversion ended: canceled");
        return;
    }
    if (failure == "encoder_failed") {
        const std::array paths{settings_.input_path.native(), settings_.output_dir.native()};
        platform::log_line("[cast] conversion failed: {}", mask_paths(child.last_error_line(), paths));
    }
    if (failure) platform::log_line("[cast] conversion ended: {}", *failure);
}

void ConversionJob::note_progress(std::uint64_t run_id, std::string_view line) {
    const auto speed = progress_speed(line);
    const auto time = progress_microseconds(line);
    const auto frames = progress_count(line, "frame=");
    const auto dropped = progress_count(line, "drop_frames=");
    state_.with([&](RunState& state) {
        if (state.run_id != run_id) return;
        // A damaged time may carry the clock far ahead, where it stands while the pictures go on.
        if (frames > state.frames || dropped > state.dropped_frames)
            state.last_progress = platform::Clock::now();
        if (frames > state.frames) {
            state.frames = *frames;
            state.dropped_before_gap.reset();
        }
        if (dropped) {
            state.dropped_frames = std::max(state.dropped_frames, *dropped);
            if (!state.dropped_before_gap) state.dropped_before_gap = state.dropped_frames;
            state.longest_gap = std::max(state.longest_gap, state.dropped_frames - *state.dropped_before_gap);
        }
        if (speed && state.progress.progressed) state.progress.speed = *speed;
        if (time && *time > state.converted_us) {
            state.converted_us = *time;
            state.last_progress = platform::Clock::now();
            state.progress.progressed = *time > 0;
        }
    });
}

std::optional<std::string> ConversionJob::find_shortfall() const {
    if (job_lacks_film_end(settings_)) {
        const std::chrono::seconds end(to_integer<std::int64_t>(settings_.total_duration));
        return fmt::format("the film goes on after {:02}:{:%M:%S}, where its conversion ends",
                           end / std::chrono::hours(1), end);
    }
    // After a damaged time far ahead, ffmpeg drops all pictures until then. Segments that are missing for it
    // are converted when they are asked for. Where a film's frame rate rises, it drops only some.
    const RunState state = state_.get();
    if (settings_.single_file && state.longest_gap > std::uint64_t{2} * settings_.gop)
        return fmt::format("the film's times are damaged: {} of its pictures were not converted",
                           state.dropped_frames);
    return std::nullopt;
}

// Returns nothing when the child has ended, or else why it must be ended.
std::optional<std::string> ConversionJob::watch_conversion_job(const platform::Process& child) const {
    platform::Deadline disk_check = limits_.disk_check_interval;
    while (!child.wait_before(watchdog_tick)) {
        if (disk_check.passed()) {
            if (is_disk_full()) return "no_space";
            disk_check = limits_.disk_check_interval;
        }
        if (platform::Clock::now() - state_.get().last_progress > limits_.stall_timeout) return "stalled";
    }
    return std::nullopt;
}

bool ConversionJob::is_disk_full() const {
    const auto free = platform::free_space(settings_.output_dir);
    return (free && *free < limits_.min_free_bytes) ||
           platform::directory_tree_size(settings_.output_dir) > settings_.size_limit;
}

// False when the run was superseded or canceled; it then records nothing.
bool ConversionJob::finish_job_run(std::uint64_t run_id, std::optional<std::string> failure,
                                   std::optional<std::string> shortfall) {
    return state_.with([&](RunState& state) {
        if (!state.is_current(run_id)) return false;
        state.child.reset();
        state.progress.running = false;
        state.progress.failure = std::move(failure);
        if (shortfall) state.progress.shortfall = std::move(shortfall);
        return true;
    });
}

}  // namespace qv::media
