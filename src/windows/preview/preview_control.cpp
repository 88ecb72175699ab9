#include "src/windows/preview/preview_control.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <string_view>
#include <utility>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Deadline;

constexpr std::int64_t min_width = 16;
constexpr int min_height = 2;
constexpr int max_side = 8192;  // a film can claim any shape; the layer stretches the frame to its place
constexpr auto queued_seek_timeout = 2s;
constexpr auto fresh_before_restart = 3ms;
constexpr auto force_render_after = 40ms;
// In a burst of seeks mpv may leave out a restart, and only a property tells.
constexpr auto lost_restart_after = 150ms;
constexpr auto lost_restart_at_target_after = 1500ms;
constexpr auto lost_restart_poll = 10ms;
constexpr double unknown = std::numeric_limits<double>::quiet_NaN();

platform::Size displayed_size(const Mpv& mpv) {
    const auto side = [&](const char* name) { return std::max(1, static_cast<int>(mpv.integer(name))); };
    platform::Size size{side("video-out-params/dw"), side("video-out-params/dh")};
    if (std::abs(mpv.integer("video-out-params/rotate") % 180) == 90) std::swap(size.width, size.height);
    return size;
}

std::string decoder_kind(const Mpv& mpv) {
    return fmt::format("{} {}x{} {:.0f}", mpv.text("video-format").value_or(""),
                       mpv.integer("video-params/w"), mpv.integer("video-params/h"),
                       mpv.number("container-fps"));
}

}  // namespace

platform::Size preview_size(platform::Size film, std::int64_t width) {
    const auto used =
        static_cast<int>(std::min<std::int64_t>({std::max(min_width, width), film.width, max_side}));
    return {used,
            std::clamp(round_to_integer<int>(1.0 * used * film.height / film.width), min_height, max_side)};
}

PreviewControl::PreviewControl(Mpv& mpv, PreviewRenderer& renderer, FrameRequests& requests,
                               const PreviewCoreOptions& options, std::shared_ptr<KindVerdicts> known,
                               FrameSink sink)
    : mpv_(mpv),
      renderer_(renderer),
      requests_(requests),
      options_(options),
      sink_(std::move(sink)),
      judge_(!options.playback && options.judge_decoder && options.hwdec != "no", std::move(known)) {}

void PreviewControl::run() {
    auto log = mpv_.create_client("preview_log", {MPV_EVENT_LOG_MESSAGE});
    if (!log) return requests_.report_failure(log.error());
    log_ = *std::move(log);
    log_->lib().mpv_request_log_messages(log_->handle(), "error");
    while (!requests_.closed()) {
        const Deadline next = advance();
        judgement_.set(judge_.judgement());
        const double timeout = next.is_never() ? -1 : in_seconds(next.remaining());
        const mpv_event& event = *mpv_.lib().mpv_wait_event(mpv_.handle(), timeout);
        if (event.event_id == MPV_EVENT_SHUTDOWN) return requests_.close();
        handle(event);
    }
}

void PreviewControl::handle(const mpv_event& event) {
    if (event.event_id == MPV_EVENT_COMMAND_REPLY) {
        if (queued_ && event.reply_userdata == seek_id_) queued_->replied = true;
    } else if (event.event_id == MPV_EVENT_SEEK) {
        if (queued_ && queued_->replied) queued_.reset();
    } else if (event.event_id == MPV_EVENT_PLAYBACK_RESTART) {
        loaded_ ? on_restart() : on_loaded();
    } else if (event.event_id == MPV_EVENT_END_FILE) {
        const auto& end = *static_cast<const mpv_event_end_file*>(event.data);
        if (end.reason != MPV_END_FILE_REASON_ERROR) return;
        requests_.report_failure(
            Error("the preview core could not open the file: " + mpv_.lib().error_text(end.error)));
    }
}

void PreviewControl::on_loaded() {
    loaded_ = true;
    if (!options_.playback) renderer_.set_size(preview_size(displayed_size(mpv_), options_.width));
    renderer_.update_filters();
    Restart restart = read_restart();
    restart.render_forced = true;
    renderer_.force_render();
    film_duration_ = mpv_.number("duration");
    judge_.on_loaded(decoder_kind(mpv_), film_duration_, is_hardware_decoder(restart.decoder));
    wanted_ = Wanted{.restart = std::move(restart)};
}

void PreviewControl::on_restart() {
    if (!wanted_) return;
    if (seek_is_queued()) {
        wanted_->burst = std::max(wanted_->burst - 1, 1);
        return;
    }
    Restart restart = read_restart();
    if (wanted_->burst < 2 || std::abs(restart.position - wanted_->request.position) < 1) {
        wanted_->restart = std::move(restart);
    } else {
        // It was that of an earlier seek, unless the film has no keyframe near the target (MPEG-TS). Then no
        // other restart comes.
        wanted_->burst = 1;
        wanted_->passed_over_restart = true;
    }
}

PreviewControl::Restart PreviewControl::read_restart() const {
    return {Clock::now(), mpv_.number("time-pos", unknown), mpv_.text("hwdec-current").value_or("")};
}

bool PreviewControl::seek(double position) {
    const std::string time = fmt::format("{:.6f}", position);
    const char* command[] = {"seek", time.c_str(), "absolute+exact", nullptr};
    was_seek_refused();  // the one before
    const int code = mpv_.lib().mpv_command_async(mpv_.handle(), seek_id_ + 1, command);
    if (code < 0) {
        log_preview("seek {:.3f}: {}", position, mpv_.lib().error_text(code));
        return false;
    }
    ++seek_id_;
    queued_ = QueuedSeek{Clock::now()};
    return true;
}

// Since the last call. With a queue of its own, since mpv hands out the restart before older messages.
bool PreviewControl::was_seek_refused() {
    for (bool refused = false;;) {
        const mpv_event& event = *log_->lib().mpv_wait_event(log_->handle(), 0);
        if (event.event_id == MPV_EVENT_NONE || event.event_id == MPV_EVENT_SHUTDOWN) return refused;
        if (event.event_id != MPV_EVENT_LOG_MESSAGE) continue;
        const std::string_view text = static_cast<const mpv_event_log_message*>(event.data)->text;
        refused = refused || text.starts_with("Seek failed") || text.starts_with("failed to load segment");
    }
}

bool PreviewControl::seek_is_queued() {
    if (queued_ && Clock::now() - queued_->sent > queued_seek_timeout) queued_.reset();
    return queued_.has_value();
}

Deadline PreviewControl::advance() {
    const RenderStatus status = renderer_.status();
    if (status.error) requests_.report_failure(*status.error);
    if (!loaded_ || status.error) return Deadline::never();
    if (!wanted_ || wanted_->purpose != Wanted::For::opening) {
        if (const auto request = requests_.take()) begin_request(*request);
    }
    if (!wanted_) carry_out(judge_.on_idle(Clock::now()));
    if (!wanted_) return judge_.due().value_or(Deadline::never().at());
    return wanted_->restart ? look_for_frame(*wanted_, *wanted_->restart, status)
                            : look_for_lost_restart(*wanted_);
}

void PreviewControl::begin_request(const FrameRequest& request) {
    if (!seek(request.position)) return;
    const int burst = wanted_ && !wanted_->restart ? wanted_->burst + 1 : 1;
    wanted_ = Wanted{Wanted::For::request, request, Clock::now(), burst};
}

Deadline PreviewControl::look_for_lost_restart(Wanted& wanted) {
    if (wanted.burst < 2 && !wanted.passed_over_restart) return Deadline::never();
    const auto waited = Clock::now() - wanted.issued;
    if (waited <= lost_restart_after) return wanted.issued + lost_restart_after;
    if (seek_is_queued() || mpv_.flag("seeking", true)) return lost_restart_poll;
    Restart restart = read_restart();
    // During a seek `time-pos` is its target.
    const bool at_target = std::abs(restart.position - wanted.request.position) <= 1e-6;
    if (at_target && waited <= lost_restart_at_target_after) return lost_restart_poll;
    wanted.restart = std::move(restart);
    return Clock::now();
}

// mpv restarts as soon as the render thread has taken the frame, which is then still being drawn.
Deadline PreviewControl::look_for_frame(const Wanted& wanted, Restart& restart, const RenderStatus& status) {
    if (status.drawing && !options_.playback) return Deadline::never();
    if (status.published > 0 && status.began + fresh_before_restart >= restart.at) {
        // Copies, since `wanted_` ends there.
        accept(Wanted(wanted), Restart(restart), status);
        return Clock::now();
    }
    if (restart.render_forced) return Deadline::never();
    if (Clock::now() < restart.at + force_render_after) return restart.at + force_render_after;
    restart.render_forced = true;
    renderer_.force_render();
    return Deadline::never();
}

void PreviewControl::accept(const Wanted& wanted, const Restart& restart, const RenderStatus& status) {
    wanted_.reset();
    ExactFrame frame{status.picture,     restart.position, restart.decoder, {},
                     was_seek_refused(), film_duration_};
    if (wanted.purpose == Wanted::For::opening) return requests_.report_first_frame(status.published_at);
    frame.is_older = mpv_.flag("eof-reached");  // not so while the last frame shows
    frame.timing = {.hardware = is_hardware_decoder(frame.decoder),
                    .seek_ms = std::max(0.0, in_ms(restart.at - wanted.issued)),
                    .frame_ms = std::max(0.0, in_ms(status.published_at - wanted.request.asked_at))};
    if (wanted.purpose == Wanted::For::judge) return carry_out(judge_.on_frame(frame.timing));
    if (sink_) sink_(*frame.picture);
    requests_.answer(wanted.request, std::move(frame));
    judge_.on_hover(Clock::now(), wanted.request.position);
}

// After a change of the decoder mpv seeks by itself.
void PreviewControl::carry_out(const JudgeStep& step) {
    using Action = JudgeStep::Action;
    if (step.action == Action::rest) return;
    if (step.action != Action::seek) {
        mpv_.set_property("hwdec", step.action == Action::use_software ? "no" : options_.hwdec);
    } else if (!seek(step.position)) {
        return;
    }
    const auto now = Clock::now();
    wanted_ = Wanted{Wanted::For::judge, {.position = step.position, .asked_at = now}, now};
}

}  // namespace qv::windows
