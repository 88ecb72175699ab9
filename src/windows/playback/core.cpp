#include "src/windows/playback/core.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <stop_token>
#include <thread>
#include <utility>

#include "base/text.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/home/folders.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/windows/mpv/mpv_values.h"
#include "src/windows/mpv/video_crop.h"
#include "src/windows/playback/bounded_calls.h"
#include "src/windows/playback/config_folder.h"
#include "src/windows/playback/core_options.h"
#include "src/windows/playback/events.h"
#include "src/windows/playback/hdr_choice.h"
#include "src/windows/playback/kept_force_window.h"
#include "src/windows/playback/kept_place.h"
#include "src/windows/playback/kept_tracks.h"
#include "src/windows/playback/load_hooks.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr auto graphics_timeout = 20s;
constexpr auto last_core_timeout = 6s;  // 2 for its previews, and the following
constexpr auto start_timeout = 1s;
constexpr auto let_go_timeout = 1s;
constexpr auto thread_end_timeout = 1s;
// Each keeps its threads and some 15 MB.
constexpr int max_cores_left_behind = 16;

// Joined when it goes; `ended` can be waited for with a limit.
struct CoreThread {
    std::future<void> ended;
    std::jthread thread;
};

Result<CoreThread> start_core_thread(const char* name, std::move_only_function<void()> work) {
    std::promise<void> end;
    CoreThread started{.ended = end.get_future(), .thread = {}};
    QV_TRY(started.thread,
           platform::start_thread(name, [work = std::move(work), end = std::move(end)]() mutable {
               work();
               end.set_value();
           }));
    return started;
}

}  // namespace

// Half started or running, it ends in two steps. What serves it lets go of all that another core needs, and
// that one may start. Then libmpv and the threads that still wait for it end by themselves, which takes for
// ever when its film's disk has gone silent.
struct MpvCore {
    MpvCore(PlayerState& player, std::unique_ptr<Mpv> core) : count(player.cores), mpv(std::move(core)) {
        ++count;
        auto last_one = std::make_shared<std::promise<void>>();
        all_let_go = last_one->get_future();
        shared = std::shared_ptr<Mpv>(mpv.get(), [last_one](Mpv*) { last_one->set_value(); });
    }
    ~MpvCore() {
        if (shared) let_next_start();
        render.reset();
        side_threads.clear();
        all_let_go.wait();
        calls.reset();
        // libmpv quits once more at its end.
        mpv->lib().mpv_wait_async_requests(mpv->handle());
        mpv->lib().mpv_set_property_string(mpv->handle(), "save-position-on-quit", "no");
        kept_place.note_names();
        kept_place.add_missing_time();  // the player may end before mpv has
        mpv.reset();
        kept_place.close_left_film();
        --count;
    }

    // First everybody else lets go, while the core still answers them; then the threads end. Who has not let
    // go in time waits for a disk and not for the core, as a preview may; and a thread that has not ended
    // waits for a core that waits for a disk.
    void let_next_start() {
        shared.reset();
        all_let_go.wait_for(let_go_timeout);
        stop.request_stop();
        mpv->lib().mpv_wakeup(mpv->handle());
        const platform::Deadline deadline = thread_end_timeout;
        for (const CoreThread& side : side_threads) side.ended.wait_until(deadline.at());
        lease.end();
        // While there is a picture: without one mpv leaves a film that has no sound, and plays the next.
        quit();
        render_stop.request_stop();
        if (render) render->ended.wait_for(thread_end_timeout);
    }

    // Where mpv keeps the film's place it does so each time that it quits, with what it still knows of the
    // film. Only the first time counts, which was the viewer's if mpv is leaving the film already.
    void quit() {
        mpv->command_later({"expand-properties", "set", "save-position-on-quit",
                            "${?playback-abort==yes:no}${!playback-abort==yes:${save-position-on-quit}}"});
        mpv->command_later({"quit"});
    }

    std::atomic<int>& count;
    std::unique_ptr<Mpv> mpv;
    KeptPlace kept_place{*mpv};
    KeptTracks kept_tracks{*mpv};
    KeptForceWindow kept_force_window{*mpv};
    std::unique_ptr<BoundedCalls> calls;
    std::shared_ptr<Mpv> shared;  // copies are what lock_mpv_core hands out
    std::future<void> all_let_go;
    std::stop_source stop;
    std::stop_source render_stop;
    CoreLease lease;
    std::optional<CoreThread> render;
    std::vector<CoreThread> side_threads;

    bool ending = false;  // in its first step; guarded by PlayerState::core_mutex
    std::promise<void> has_left;
    const std::shared_future<void> left = has_left.get_future();  // the player's slot is free again
};

namespace {

void log_options(const CoreOptions& options) {
    if (!home::switch_is_on("QVUI_MPV_LOG")) return;
    std::string list;
    for (const CoreOption& option : options.list) {
        list += fmt::format("{}({}, {})", list.empty() ? "" : ", ", qv::quoted(option.name),
                            qv::quoted(option.value));
    }
    log_line("[quorvane mpv] options: [{}]", list);
}

// Tells previews and the screen what the core starts with.
void note_options(PlayerState& player, const CoreOptions& options) {
    PictureOptions picture{.hwdec = "no", .sdr_transfer = options.sdr_transfer};
    bool sdr = false;
    for (const auto& [name, value, built_in] : options.list) {
        if (is_render_affecting_property(name)) picture.options.emplace_back(name, value);
        if (name == "hwdec") picture.hwdec = value;
        if (name == hdr_choice_option) sdr = value == "no";
    }
    player.picture_options.set(std::move(picture));
    player.picture.sdr_output_chosen = sdr;
    log_line("[qvui hdr] output choice at start: {}", hdr_choice_text(sdr));
}

std::optional<std::string> log_file_of(const Mpv& mpv) {
    auto file = mpv.text("log-file");
    return !file || file->empty() ? file : mpv.expand_path(*file);
}

void append_to_list(const Mpv& mpv, const char* option, const char* item) {
    const int code = mpv.command({"change-list", option, "append", item});
    if (code < 0) platform::log_warn("mpv", "{}: {}", option, mpv.lib().error_text(code));
}

// yt-dlp obeys the "yt-dlp.conf" of its output folder, by default the current one, where the file may have
// come with a download and can name commands to run. mpv has it write nothing, so any other folder will do.
void keep_ytdlp_from_current_folder(const Mpv& mpv) { append_to_list(mpv, "ytdl-raw-options", "paths=/"); }

Result<> observe(const Mpv& mpv, const ObservedProperties& properties) {
    std::uint64_t id = 0;
    for (const auto& [name, format] : properties) {
        QV_TRY(refuse_nul(name));
        ++id;
        const bool in_filters = name == video_crop_option && !has_video_crop(mpv.lib(), mpv.handle());
        const int code =
            in_filters
                ? mpv.lib().mpv_observe_property(mpv.handle(), id + crop_observer, "vf", MPV_FORMAT_STRING)
                : mpv.lib().mpv_observe_property(mpv.handle(), id, name.c_str(), mpv_format_of(format));
        if (code < 0) log_line("[quorvane mpv] observe {}: {}", name, mpv.lib().error_text(code));
    }
    return {};
}

// Waits until pictures can be drawn.
Result<> start_render_thread(MpvCore& core, const CoreTask& task) {
    std::promise<Result<>> answer;
    auto started = answer.get_future();
    QV_TRY(core.render, start_core_thread("mpv-render", [task, answer = std::move(answer)]() mutable {
               task.player.threads.render(task, std::move(answer));
           }));
    Error silence("the render context did not start", ErrorKind::timed_out);
    if (started.wait_for(graphics_timeout) != std::future_status::ready) return fail(silence);
    try {
        auto result = started.get();
        if (!result) log_line("[quorvane mpv] {}", result.error().message());
        return result;
    } catch (const std::future_error&) {  // the thread ended without an answer
        return fail(silence);
    }
}

// For steps that open the scripts, the log and other files that the viewer's options name.
std::shared_ptr<void> explain_slow_disk(const PlayerState& player) {
    return player.window.load()->explain_wait(
        "Still starting: mpv's options name a file whose disk or server is slow to answer");
}

// A graphics driver that does not answer may never let the render thread go.
std::unexpected<Error> give_up(std::shared_ptr<MpvCore> core, const Error& reason) {
    if (reason.kind() == ErrorKind::timed_out) {
        // Without a thread it is waited for here.
        static_cast<void>(platform::start_detached_thread("mpv-end", [core = std::move(core)] {}));
    }
    return fail(reason);
}

Result<> start_side_thread(MpvCore& core, const CoreTask& task, const char* name,
                           const std::function<void(const CoreTask&)>& work) {
    if (!work) return {};
    QV_TRY(auto thread, start_core_thread(name, [task, work] { work(task); }));
    core.side_threads.push_back(std::move(thread));
    return {};
}

// False when none is running. One that is still starting has no film to leave.
bool end_core(PlayerState& player) {
    std::shared_ptr<MpvCore> core;
    {
        const std::unique_lock lock(player.core_mutex, start_timeout);
        if (lock && player.core && !std::exchange(player.core->ending, true)) core = player.core;
    }
    if (player.preview_host) player.preview_host->release();
    if (!core) return false;
    core->let_next_start();
    {
        const std::scoped_lock lock(player.core_mutex);
        player.core.reset();
    }
    core->has_left.set_value();
    return true;
}

// With `core_mutex` held.
Result<MpvCore*> running_core(const PlayerState& player) {
    if (!player.core || player.core->ending) return fail("mpv is not initialized");
    return player.core.get();
}

// The lock under which a core may start. Waits a moment for one that is ending.
Result<std::unique_lock<std::timed_mutex>> lock_free_slot(PlayerState& player) {
    std::unique_lock lock(player.core_mutex);
    if (player.core && player.core->ending) {
        const auto left = player.core->left;
        lock.unlock();
        left.wait_for(last_core_timeout);
        lock.lock();
        if (player.core && player.core->ending)
            return fail("the last film has not ended: its disk or server does not answer", ErrorKind::busy);
    }
    // First, so that an interface can ask before it gives up the running one.
    if (player.cores >= max_cores_left_behind) {
        return fail("too many films have not ended: their disks or servers do not answer", ErrorKind::busy);
    }
    if (player.core) return fail("mpv is already initialized");
    return lock;
}

}  // namespace

Result<> create_mpv_core(PlayerState& player, const WantedOptions& wanted,
                         const ObservedProperties& observed) {
    QV_TRY(const auto lock, lock_free_slot(player));
    if (!player.window) return fail("no video surface");
    QV_TRY(auto lib, load_libmpv(player.libmpv));

    home::log_start_mark("mpv create");
    QV_TRY(auto mpv, Mpv::create(std::move(lib)));
    auto core = std::make_shared<MpvCore>(player, std::move(mpv));
    CoreOptions options = core_options(wanted, player);
    auto explanation = explain_slow_disk(player);
    if (player.fonts_folder) use_config_folder(*player.fonts_folder, options.list);
    log_options(options);
    note_options(player, options);
    // Older versions of mpv start with "no", which would count as the viewer's choice of SDR.
    QV_TRY(core->mpv->set(hdr_choice_option, "auto"));
    // Decoders would wait for the render thread, which may be waiting for the next frame's time.
    QV_TRY(core->mpv->set("vd-lavc-dr", "no"));
    QV_TRY(set_options_before_start(*core->mpv, options));
    explanation.reset();

    // The render context comes first: mpv turns `force-window` off for good when it starts without one.
    const CoreTask task{player,           *core->mpv,        core->stop.get_token(), core->lease,
                        core->kept_place, core->kept_tracks, core->kept_force_window};
    if (player.threads.render) {
        CoreTask drawing_task = task;
        drawing_task.stop = core->render_stop.get_token();  // it ends last
        const Result<> drawing = start_render_thread(*core, drawing_task);
        if (!drawing) return give_up(std::move(core), drawing.error());
    }
    explanation = explain_slow_disk(player);
    add_load_hooks(*core->mpv);  // a script may open a film at once: it waits there for the player
    QV_TRY(core->mpv->start());
    QV_TRY(set_options_after_start(*core->mpv, options));
    core->calls = std::make_unique<BoundedCalls>(*core->mpv);
    keep_ytdlp_from_current_folder(*core->mpv);
    append_to_list(*core->mpv, "watch-later-options", "start");  // see kept_place.h
    append_to_list(*core->mpv, "watch-later-options", KeptTracks::tracks_option);
    core->kept_place.install();
    core->kept_place.observe_names();
    core->kept_force_window.observe();
    core->kept_tracks.observe();
    platform::run_with_timeout("mpv-log", home::cache_patience, [file = log_file_of(*core->mpv)] {
        home::note_mpv_log(file);
        return true;
    });
    home::log_start_mark("mpv initialized");
    QV_TRY(observe(*core->mpv, observed));

    QV_TRY(start_side_thread(*core, task, "mpv-events", run_mpv_event_loop));
    QV_TRY(start_side_thread(*core, task, "mpv-control", player.threads.control));
    QV_TRY(start_side_thread(*core, task, "mpv-render-watch", player.threads.render_watch));
    QV_TRY(start_side_thread(*core, task, "mpv-preview-idle", player.threads.preview_idle));
    player.core = std::move(core);
    return {};
}

Result<std::shared_ptr<Mpv>> lock_mpv_core(PlayerState& player) {
    const std::scoped_lock lock(player.core_mutex);
    QV_TRY(const MpvCore* core, running_core(player));
    return core->shared;
}

Result<std::shared_ptr<BoundedCalls>> lock_mpv_calls(PlayerState& player) {
    const std::scoped_lock lock(player.core_mutex);
    QV_TRY(const MpvCore* core, running_core(player));
    return std::shared_ptr<BoundedCalls>(core->calls.get(), [mpv = core->shared](BoundedCalls*) {});
}

Result<std::shared_ptr<KeptForceWindow>> lock_kept_force_window(PlayerState& player) {
    const std::scoped_lock lock(player.core_mutex);
    QV_TRY(MpvCore * core, running_core(player));
    return std::shared_ptr<KeptForceWindow>(&core->kept_force_window,
                                            [mpv = core->shared](KeptForceWindow*) {});
}

void destroy_mpv_core(PlayerState& player) {
    if (end_core(player)) home::mark_mpv_log_private(home::mpv_log_folder());
}

CoreEnd begin_to_destroy_mpv_core(std::shared_ptr<PlayerState> player) {
    std::packaged_task<bool()> end([player = std::move(player)] { return end_core(*player); });
    CoreEnd had_core = end.get_future();
    if (!platform::start_detached_thread("mpv-end", std::move(end))) return {};
    return had_core;
}

bool has_mpv_core_ended(CoreEnd end, std::chrono::milliseconds timeout) {
    if (!end.valid() || end.wait_for(timeout) != std::future_status::ready) {
        platform::log_warn("mpv", "the core has not ended, and is left behind");
        home::seal_mpv_log();
        return false;
    }
    if (end.get()) home::mark_mpv_log_private(home::mpv_log_folder());
    return true;
}

bool try_destroy_mpv_core(std::shared_ptr<PlayerState> player, std::chrono::milliseconds timeout) {
    return has_mpv_core_ended(begin_to_destroy_mpv_core(std::move(player)), timeout);
}

}  // namespace qv::windows
