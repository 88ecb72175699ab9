#include "src/cast/convert/conversions.h"

#include <thread>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "src/cast/convert/hls_playlists.h"
#include "src/cast/convert/prepare_requests.h"
#include "src/media/disk_wait.h"
#include "src/media/ffmpeg/locate_ffmpeg.h"

namespace qv::cast {

namespace {

constexpr std::uint64_t spare_disk_space = 512 << 20;
// A renderer that finds less than this takes the stream for broken.
constexpr std::uint64_t first_stream_bytes = 512 << 10;

bool has_first_output(const media::JobSettings& job, std::uint64_t first_segment, bool run_finished) {
    if (!job.single_file) return media::job_segment_exists(job.output_dir, first_segment);
    return run_finished || media::job_stream_length(job.output_dir) >= first_stream_bytes;
}

// A receiver may move the run elsewhere meanwhile, so this never starts one.
Result<> wait_for_first_output(const media::ConversionJob& job, std::uint64_t first_segment) {
    for (const platform::Deadline deadline = media::output_timeout; !deadline.passed();) {
        const media::JobProgress progress = job.progress();
        if (progress.failure) return fail(*progress.failure);
        if (has_first_output(job.settings(), first_segment, !progress.running)) return {};
        if (!progress.running) break;
        std::this_thread::sleep_for(media::output_poll_interval);
    }
    return fail("encoder_failed");
}

Result<> prepare_folder(const ConversionPlan& plan) {
    const media::JobSettings& job = plan.settings;
    const auto free = platform::free_space(job.output_dir);
    if (free && *free <= plan.estimated_size + spare_disk_space) return fail("no_space");
    if (job.single_file) return {};
    const std::string playlist = conversion_playlist(job.segment_count, job.total_duration);
    return platform::create_file(job.output_dir / "index.m3u8", playlist) ? Result<>() : fail("no_space");
}

}  // namespace

void Conversions::Turn::clean_up() {
    if (superseded) superseded->job->stop_conversion_job();
    superseded.reset();
}

Conversions::Turn Conversions::supersede() {
    Turn turn = slot_.with([](Slot& slot) {
        return Turn{++slot.generation, std::exchange(slot.conversion, std::nullopt)};
    });
    if (turn.superseded) turn.superseded->job->cancel();
    return turn;
}

Conversions::Turn Conversions::close() {
    slot_.with([](Slot& slot) { slot.closed = true; });
    return supersede();
}

std::optional<std::string> Conversions::probe_encoder() {
    const auto ffmpeg = media::locate_ffmpeg_exe();
    const auto encoder = ffmpeg ? encoders_.probe_h264_encoder(*ffmpeg) : std::nullopt;
    if (!encoder) return std::nullopt;
    return media::encoder_name(*encoder);
}

Result<ConversionStatus> Conversions::run_conversion_job(const ConvertArgs& args, Turn turn) {
    turn.clean_up();
    auto status = start(args, turn.generation);
    if (slot_.get().generation != turn.generation) return fail("canceled");
    return status;
}

Result<ConversionStatus> Conversions::start(const ConvertArgs& args, std::uint64_t generation) {
    const auto file = local_file(args.path);
    const auto is_wanted = [&]() -> Result<> {
        if (slot_.get().generation != generation) return fail("canceled");
        return {};
    };
    QV_TRY(const bool exists, media::is_file_in_time(file, is_wanted));
    if (!exists) return fail("unreadable");
    const auto ffmpeg = media::locate_ffmpeg_exe();
    if (!ffmpeg) return fail("no_ffmpeg");
    QV_TRY(const auto source, media::probe_conversion_source(file, args.audio_index));
    QV_TRY(ConversionPlan plan, plan_conversion(args, source));
    plan.settings.ffmpeg_path = *ffmpeg;

    std::vector<media::H264Encoder> failed;
    while (const auto encoder = encoders_.probe_h264_encoder(*ffmpeg, failed)) {
        QV_TRY(const Conversion conversion, set_up(plan, *encoder));
        const auto started = run_until_first_output(conversion, plan.first_segment, generation);
        if (started) return conversion.status;
        slot_.with([&](Slot& slot) {
            if (slot.generation == generation) slot.conversion.reset();
        });
        conversion.job->stop_conversion_job();
        if (started.error().text() != "encoder_failed" || conversion.job->progress().progressed)
            return fail(started.error());
        failed.push_back(*encoder);
        encoders_.forget(*encoder);
    }
    return fail(failed.empty() ? "no_encoder" : "encoder_failed");
}

Result<Conversion> Conversions::set_up(ConversionPlan plan, media::H264Encoder encoder) {
    QV_TRY(auto folder, cache_->make_package(conversion_prefix));
    plan.settings.output_dir = folder->path();
    plan.settings.encoder = encoder;
    plan.status.encoder = media::encoder_name(encoder);
    if (const auto prepared = prepare_folder(plan); !prepared) {
        folder->discard();
        return fail(prepared.error());
    }
    return Conversion{std::make_shared<media::ConversionJob>(std::move(plan.settings)),
                      std::move(plan.status), std::move(folder)};
}

Result<> Conversions::run_until_first_output(const Conversion& conversion, std::uint64_t first_segment,
                                             std::uint64_t generation) {
    const bool is_wanted = slot_.with([&](Slot& slot) {
        if (slot.closed || slot.generation != generation) return false;
        slot.conversion = conversion;
        return true;
    });
    if (!is_wanted) return fail("canceled");
    conversion.job->start_run(first_segment);
    return wait_for_first_output(*conversion.job, first_segment);
}

}  // namespace qv::cast
