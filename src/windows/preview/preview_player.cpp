#include "src/windows/preview/preview_player.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <limits>
#include <utility>

#include "base/text.h"
#include "src/windows/playback/core.h"
#include "src/windows/preview/file_kind.h"
#include "src/windows/preview/frame_dump.h"
#include "src/windows/preview/preview_log.h"
#include "src/windows/preview/preview_opening.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Deadline;

constexpr auto frame_timeout = 10s;
constexpr auto unused_core_life = 6s;
constexpr auto tick_period = 1s;
constexpr int max_link_attempts = 3;

// The last one counts delayed frames, the others dropped ones.
constexpr std::array drop_counts{"frame-drop-count", "decoder-frame-drop-count", "vo-delayed-frame-count"};

double clamped_budget(double ms) { return std::isfinite(ms) ? std::clamp(ms, 100.0, 1000.0) : 200; }

Error this_hover(const Error& error) { return error.with_context("this hover"); }

std::string machine_key(bool in_memory) {
    if (in_memory) return "in memory / driver unknown";
    const auto device = platform::GraphicsDevice::create();
    return device ? (*device)->name() + " / driver " + (*device)->driver() : "unknown adapter";
}

std::string options_text(const MpvOptions& options) {
    std::string list;
    for (const auto& [name, value] : options)
        list += fmt::format("{}({}, {})", list.empty() ? "" : ", ", qv::quoted(name), qv::quoted(value));
    return "[" + list + "]";
}

// QVUI_PREVIEW_WAIT makes a hover last that long, to try an interface against a slow machine.
void apply_preview_wait(std::int64_t last_frame_ms, const std::stop_token& cancel) {
    const auto ms = parse_number<std::uint32_t>(platform::environment_text("QVUI_PREVIEW_WAIT").value_or(""));
    if (!ms) return;
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, cancel, std::chrono::milliseconds(*ms - last_frame_ms),
                                           [] { return false; });
}

bool is_in_segments(const Mpv& mpv) { return is_one_of(mpv.text("file-format").value_or(""), "hls", "dash"); }

// How many seconds behind its place a link's frame may be. Some servers allow only two connections, and
// playback has one. After a refused seek mpv reads on where it was, and a place further on is still reached.
// Of HLS and DASH it leaves out refused segments, without a word; a time past their end is no other place,
// but that of a part with a clock of its own.
double max_delay(const ExactFrame& frame, const Mpv& mpv) {
    if (frame.seek_refused) return 10;  // between two keyframes
    return is_in_segments(mpv) && frame.time <= frame.film_duration ? 30
                                                                    : std::numeric_limits<double>::infinity();
}

// The picture track that the viewer has chosen, as mpv's "vid" has it. A preview core has those of the film's
// own file alone, and seeks in none that is a still picture.
std::string chosen_picture(const Mpv& playback) {
    const bool is_in_film = !playback.flag("current-tracks/video/external", true) &&
                            !playback.flag("current-tracks/video/albumart", true);
    return is_in_film ? playback.text("options/vid").value_or("auto") : "auto";
}

void trace_hover(double position, const ExactFrame& frame) {
    const platform::Picture& picture = *frame.picture;
    trace_preview("hover {:.3f}: {:.1f} ms (seek and decode {:.1f}), frame {:.3f}, {}x{} {}, decoder '{}'",
                  position, frame.timing.frame_ms, frame.timing.seek_ms, frame.time, picture.size.width,
                  picture.size.height, picture.format == platform::PixelFormat::rgb10a2 ? "HDR" : "SDR",
                  frame.decoder);
}

}  // namespace

struct PreviewPlayer::Hover {
    const PreviewRequest& request;
    CoreKey key;
    std::optional<std::string> stream;  // of a link
    std::optional<std::string> kind;    // of a file that is playing
    std::optional<std::string> part;    // of one that is still arriving: the address of what is there
    std::optional<Verdict> verdict;
    std::optional<std::uint64_t> measurement;
};

std::shared_ptr<PreviewLayer> PreviewPlayer::install(PlayerState& player, std::filesystem::path data_folder) {
    auto previews = std::make_shared<PreviewPlayer>(player, std::move(data_folder));
    player.preview_host = previews;
    player.threads.preview_idle = [previews](const CoreTask& task) { previews->run_idle(task); };
    return previews->layer_;
}

PreviewPlayer::PreviewPlayer(PlayerState& player, std::filesystem::path data_folder)
    : player_(player), data_folder_(std::move(data_folder)) {}

Result<double> PreviewPlayer::show(const PreviewRequest& request, const LayerTarget& target, Mpv& playback) {
    const auto shown = show_frame(request, target, playback);
    if (!shown) trace_preview("hover {:.3f}: {}", request.position, shown.error().message());
    return shown;
}

Result<double> PreviewPlayer::show_frame(const PreviewRequest& request, const LayerTarget& target,
                                         const Mpv& playback) {
    host::Window* const window = player_.window;
    if (!window || !window->composition())
        return fail("the preview has no layer: the window does not compose through DirectComposition");
    if (!std::isfinite(request.position)) return fail(this_hover(Error("the position is not finite")));
    QV_TRY(Hover hover, describe(request, target, playback));
    if (hover.kind) load_verdicts();
    QV_TRY(const auto core, core_for(hover, playback));
    return seek(hover, core, playback);
}

Result<PreviewPlayer::Hover> PreviewPlayer::describe(const PreviewRequest& request, const LayerTarget& target,
                                                     const Mpv& playback) {
    Hover hover{request};
    if (!lock_mpv_core(player_)) return fail("playback is closing");
    QV_TRY(const PreviewSource source, classify_preview_source(request.source));
    hover.key = {request.source,
                 request.width,
                 {target.kind, std::round(target.sdr_white), std::round(target.peak)},
                 playback.text("video-crop").value_or(""),
                 playback.text("video-aspect-override").value_or(""),
                 playback.text("video-rotate").value_or("0")};
    const bool plays = playback.text("path") == request.playing;
    if (plays) hover.key.picture = chosen_picture(playback);
    if (source == PreviewSource::link) {
        QV_TRY(hover.stream, playback_stream_url(playback, request.source));
    } else if (plays) {
        const VideoFormat video = video_format_of(playback);
        hover.kind = file_kind(video, keyframe_gap(request.source, hover.request.film));
        // What has arrived of a list says nothing of the segments beside it.
        if (!is_in_segments(playback)) hover.part = address_of_growing_file(request.source);
        hover.key.grows = hover.part.has_value();
    }
    return hover;
}

std::optional<double> PreviewPlayer::keyframe_gap(const std::string& path, const std::stop_token& cancel) {
    std::unique_lock lock(mutex_);
    if (gap_source_ == path) return gap_;
    lock.unlock();
    const auto gap = read_keyframe_gap(path, cancel);
    if (cancel.stop_requested()) return std::nullopt;
    lock.lock();
    gap_source_ = path;
    return gap_ = gap;
}

void PreviewPlayer::load_verdicts() {
    const bool in_memory = player_.picture.in_memory;
    const auto loaded = [&] { return verdicts_ && verdicts_in_memory_ == in_memory; };
    std::unique_lock lock(mutex_);
    if (loaded()) return;
    lock.unlock();
    VerdictStore store(
        platform::environment_bytes("QVUI_PREVIEW_VERDICTS").value_or(data_folder_ / "preview-verdicts.json"),
        machine_key(in_memory));
    lock.lock();
    if (loaded()) return;
    verdicts_ = std::move(store);
    verdicts_in_memory_ = in_memory;
}

Result<std::shared_ptr<PreviewCore>> PreviewPlayer::core_for(Hover& hover, const Mpv& playback) {
    const DropSample sample = sample_playback_drops(playback);
    std::unique_lock lock(mutex_);
    if (hover.request.film.stop_requested()) return fail(another_file());
    QV_TRY(consult_verdict(hover, sample));
    last_use_ = Clock::now();
    wake_idle_thread();
    if (parked_ && parked_key_ == hover.key) return parked_;
    if (parked_) std::exchange(parked_, nullptr)->stop();
    if (failed_source_ == hover.key.source && failures_ >= (hover.stream ? max_link_attempts : 1))
        return fail("the preview core could not open this file");
    if (opening_) return fail(this_hover(Error("another preview core is opening")));
    opening_ = true;
    const CoreCloser::Slot slot = closer_->reserve();
    const bool software_only = software_only_;
    lock.unlock();
    return open_core(hover, playback, software_only);
}

Result<> PreviewPlayer::consult_verdict(Hover& hover, const DropSample& sample) {
    budget_ms_ = clamped_budget(hover.request.budget_ms);
    if (!hover.kind || !verdicts_) return {};
    const auto verdict = verdicts_->find(*hover.kind);
    if (verdict && !hover.request.force && !verdict->allows_exact_frames(budget_ms_))
        return fail("auto: the exact frame is off for this kind of file");
    if (!software_only_) meter_.begin(hover.key.source, *hover.kind, verdict, sample);
    hover.verdict = verdict;
    hover.measurement = meter_.measurement();
    return {};
}

Result<std::shared_ptr<PreviewCore>> PreviewPlayer::open_core(const Hover& hover, const Mpv& playback,
                                                              bool software_only) {
    const PictureOptions picture = player_.picture_options.get();
    const auto hardware = hover.verdict ? std::optional(hover.verdict->hardware) : std::nullopt;
    PreviewCoreOptions options{.hwdec = software_only || hardware == false ? "no" : picture.hwdec,
                               .base_options = picture.options,
                               .target_trc = picture.sdr_transfer,
                               .display = hover.key.display,
                               .in_memory = player_.picture.in_memory,
                               .width = hover.key.width,
                               .judge_decoder = !hover.verdict && !hover.stream};
    if (!hover.key.crop.empty()) options.base_options.emplace_back("video-crop", hover.key.crop);
    options.base_options.emplace_back("video-aspect-override", hover.key.aspect);
    options.base_options.emplace_back("video-rotate", hover.key.rotation);
    options.base_options.emplace_back("vid", hover.key.picture);
    trace_preview("opening with hwdec '{}' (kept verdict: {}) for {} and playback's {}", options.hwdec,
                  optional_text(hardware), display_text(options.display), options_text(picture.options));
    const FrameSink sink = [layer = layer_](const platform::Picture& frame) { layer->present_frame(frame); };
    const OpenedPreview opened = open_preview_with_hwdec(playback, *closer_,
                                                         {.lib = std::make_shared<LibMpv>(playback.lib()),
                                                          .source = hover.part.value_or(hover.key.source),
                                                          .stream = hover.stream,
                                                          .options = std::move(options),
                                                          .playback_hwdec = picture.hwdec,
                                                          .links = {sink, known_kinds_, hover.request.film}});
    const auto core = opened.core.value_or(nullptr);

    const std::scoped_lock lock(mutex_);
    if (hover.request.film.stop_requested()) return fail(another_file());
    opening_ = false;
    software_only_ = software_only_ || opened.playback_lost_decoder;
    if (opened.playback_lost_decoder || !core) meter_.cancel();
    if (!core) {
        log_preview("{}", opened.core.error().message());
        if (!hover.part) note_failure(hover);  // more of it may come, and a list cannot be opened that way
        return fail(opened.core.error());
    }
    failed_source_.clear();
    for (const auto& option : player_.picture_options.get().options) {
        if (std::ranges::find(picture.options, option) == picture.options.end())
            core->mpv().set_property(option.first, option.second);
    }
    parked_ = core;
    parked_key_ = hover.key;
    opened_part_ = hover.part;
    wake_idle_thread();
    return core;
}

void PreviewPlayer::note_failure(const Hover& hover) {
    failures_ = failed_source_ == hover.key.source ? failures_ + 1 : 1;
    failed_source_ = hover.key.source;
}

Result<double> PreviewPlayer::seek(const Hover& hover, const std::shared_ptr<PreviewCore>& core,
                                   const Mpv& playback) {
    const double position = hover.request.position;
    // mpv would ignore the seek without a word.
    if (hover.stream && !core->mpv().flag("seekable", true))
        return fail(this_hover(Error("the link allows no seeking")));
    apply_preview_wait(last_frame_ms_, hover.request.film);
    // A live event begins with other segments for each core. Playback may still be opening its stream.
    const double start = core->mpv().number("demuxer-start-time");
    const double shift = hover.stream ? playback.number("demuxer-start-time", start) - start : 0;
    auto frame = frame_in_call_order(hover.request, shift, *core);
    if (frame) frame->time -= shift;
    // For a time behind the present end mpv shows the last picture that is there, as behind the last one of a
    // whole film. Only where the file has grown since playback or the core read it, there may be more.
    const bool is_behind = frame && hover.part && (frame->is_older || frame->time < position - 1);
    const auto read_by_playback = fmt::format("slice://0-{:.0f}@", playback.number("file-size"));
    bool is_missing = is_behind && !hover.part->starts_with(read_by_playback);
    if (const auto file = dump_path(fmt::format("hover-{:.3f}.png", position))) {
        const auto picture = frame ? frame->picture : core->renderer().status().picture;
        dump_frame(*file, *picture);
    }
    if (frame) last_frame_ms_ = to_integer<std::int64_t>(frame->timing.frame_ms);
    {
        const std::scoped_lock lock(mutex_);
        const auto now = Clock::now();
        if (!hover.request.film.stop_requested()) last_use_ = now;
        if (frame && hover.measurement) meter_.add_timing(*hover.measurement, frame->timing, now);
        is_missing = is_missing || (is_behind && hover.part != opened_part_);
        // What is missing may have arrived since the core was opened: the next hover looks anew.
        if (parked_ == core && (core->failed() || is_missing)) parked_.reset();
    }
    if (frame) trace_hover(position, *frame);
    if (!frame) {
        const bool passing = hover.stream || frame.error().kind() == ErrorKind::cancelled;
        return fail(passing ? this_hover(frame.error()) : frame.error());
    }
    if (frame->is_older || is_missing) return fail(this_hover(Error("no frame was found there")));
    if (hover.stream && frame->time > position + max_delay(*frame, core->mpv()))
        return fail(this_hover(Error("the link's server refuses the seek")));
    QV_TRY(layer_->last_present());
    return frame->time;
}

Result<ExactFrame> PreviewPlayer::frame_in_call_order(const PreviewRequest& request, double shift,
                                                      PreviewCore& core) {
    std::unique_lock lock(mutex_);
    if (request.order < newest_order_) return fail("superseded", ErrorKind::cancelled);
    newest_order_ = request.order;
    const FrameRequest asked = core.request_frame(request.position + shift);
    lock.unlock();
    return core.wait_for(asked, frame_timeout);
}

void PreviewPlayer::set_option(const std::string& name, const std::string& value) {
    std::unique_lock lock(mutex_);
    const auto core = parked_;
    lock.unlock();
    if (core) core->mpv().set_property(name, value);
}

void PreviewPlayer::release() {
    const Deadline deadline = preview_close_timeout;
    std::unique_lock lock(mutex_);
    judge(true);
    meter_.reset();
    film_.with([](std::stop_source& film) { return std::exchange(film, {}); }).request_stop();
    opening_ = false;
    const std::weak_ptr<PreviewCore> taken = parked_;
    if (parked_) std::exchange(parked_, nullptr)->stop();
    lock.unlock();
    if (closer_->wait_until_at_most(0, deadline)) return;
    log_preview("a preview core {} within {:.0f} s: playback goes on",
                taken.expired() ? "did not close" : "was not let go", in_seconds(preview_close_timeout));
}

void PreviewPlayer::judge(bool final) {
    if (!playback_ || (final && !meter_.measurement())) return;
    PreviewActivity activity{
        .last_use = last_use_, .budget_ms = budget_ms_, .opening = opening_, .final = final};
    if (parked_) {
        activity.parked_source = parked_key_.source;
        activity.parked_judgement = parked_->judgement();
    }
    drops_.at = Clock::now();
    const auto judged = meter_.judge(drops_, activity);
    if (judged && verdicts_) verdicts_->keep(judged->first, judged->second);
}

void PreviewPlayer::tick() {
    judge(false);
    const bool unused = !last_use_ || Clock::now() - *last_use_ >= unused_core_life;
    if (unused && parked_.use_count() == 1) parked_.reset();
}

void PreviewPlayer::wake_idle_thread() const {
    if (playback_) playback_->lib().mpv_wakeup(playback_->handle());
}

// Ticks only while a film plays, a core is parked or a measurement runs.
void PreviewPlayer::run_idle(const CoreTask& task) {
    const auto client = task.mpv.create_client("preview_idle", {MPV_EVENT_PROPERTY_CHANGE});
    if (!client) return log_preview("{}", client.error().message());
    const Mpv& playback = **client;
    const LibMpv& lib = playback.lib();
    lib.mpv_observe_property(playback.handle(), 0, "core-idle", MPV_FORMAT_FLAG);
    for (std::uint64_t id = 0; const char* count : drop_counts)
        lib.mpv_observe_property(playback.handle(), ++id, count, MPV_FORMAT_INT64);
    const std::stop_callback wake(task.stop, [&] { lib.mpv_wakeup(playback.handle()); });

    std::array<std::int64_t, drop_counts.size()> counts{};
    Deadline next_tick = Deadline::never();
    std::unique_lock lock(mutex_);
    playback_ = &playback;
    drops_ = {};
    while (!task.stop.stop_requested()) {
        if (next_tick.passed()) {
            tick();
            next_tick = Deadline::never();
        }
        if (next_tick.is_never() && (drops_.playing || parked_ || meter_.measurement()))
            next_tick = tick_period;
        lock.unlock();
        const double timeout = next_tick.is_never() ? -1 : in_seconds(next_tick.remaining());
        const mpv_event& event = *lib.mpv_wait_event(playback.handle(), timeout);
        lock.lock();
        if (event.event_id == MPV_EVENT_SHUTDOWN) break;
        if (event.event_id == MPV_EVENT_PROPERTY_CHANGE) {
            const auto& now = *static_cast<const mpv_event_property*>(event.data);
            if (event.reply_userdata == 0) {
                drops_.playing = now.format == MPV_FORMAT_FLAG && *static_cast<const int*>(now.data) == 0;
            } else {
                counts.at(event.reply_userdata - 1) =
                    now.format == MPV_FORMAT_INT64 ? *static_cast<const std::int64_t*>(now.data) : 0;
                drops_.dropped = counts[0] + counts[1];
                drops_.delayed = counts[2];
            }
        }
    }
    playback_ = nullptr;
}

}  // namespace qv::windows
