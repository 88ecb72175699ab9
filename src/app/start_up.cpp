#include "src/app/start_up.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <memory>
#include <optional>
#include <stop_token>
#include <thread>
#include <utility>

#include "base/json_record.h"
#include "base/numbers.h"
#include "host/event_sink.h"
#include "host/host.h"
#include "host/isolate_process.h"
#include "host/window.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/retry.h"
#include "platform/threads.h"
#include "src/app/all_commands.h"
#include "src/app/cache_migration.h"
#include "src/app/command_line.h"
#include "src/app/installer_hooks.h"
#include "src/app/subsystems.h"
#include "src/cast/state/cast_state.h"
#include "src/catalog/ytdlp/ytdlp_program.h"
#include "src/dlna/state/dlna_state.h"
#include "src/guests/first_player.h"
#include "src/guests/guest_folder.h"
#include "src/guests/guest_server.h"
#include "src/guests/new_window.h"
#include "src/guests/storage_hold.h"
#include "src/guests/waiting_changes.h"
#include "src/home/folders.h"
#include "src/home/installed_version.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/logs/updater_log.h"
#include "src/home/services.h"
#include "src/home/switches.h"
#include "src/media/ffmpeg/unnamed_inputs.h"
#include "src/media/services/thumb_selftest.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/gate.h"
#include "src/plugins/gate/plugin_fetch.h"
#include "src/system/file_types/own_registration.h"
#include "src/system/import_v1/staging.h"
#include "src/torrent/session/torrent_module.h"
#include "src/update/state/updates.h"
#include "src/windows/effects/window_effects.h"
#include "src/windows/mpv/disc_trial.h"
#include "src/windows/mpv/lib_mpv.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/link_search.h"
#include "src/windows/playback/place_folder.h"
#include "src/windows/playback/places_disk.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/preview/preview_selftest.h"

namespace qv::app {

namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr auto retry_pause = 50ms;
// The script may take 5 s (close_timeout in host/host.h) and the clean-up 8 s, far more than either needs on
// a busy machine. But a disk to which a film is being copied may take 10 s for each write, and saving the
// settings takes several. After a restart the new player waits as long for the old one.
constexpr auto exit_timeout = 60s;
constexpr auto cleanup_timeout = 8s;
constexpr auto torrents_end_timeout = 5s;  // within the clean-up
constexpr auto longest_copying = 5s;       // of a picture to the clipboard

// A player that restarts itself leaves its process id: its files are free once it has ended. Whether there
// was one.
bool wait_for_predecessor() {
    const auto id = parse_number<std::uint32_t>(platform::environment_text("QV_AFTER_EXIT").value_or(""));
    if (!id) return false;
    platform::remove_environment("QV_AFTER_EXIT");
    platform::wait_for_process(*id, exit_timeout);
    return true;
}

// What was watched is nobody else's business. Folders that are there already stay as they are.
void make_own_folders() {
    for (const auto& folder : {home::resolve_data_dir(), home::resolve_cache_dir()}) {
        // Whoever writes there reports it; the log has no file yet.
        static_cast<void>(platform::create_folders(folder, platform::Access::owner_only));
    }
}

// An installed copy that nobody watches writes its log to a file. One that another player started has the
// null device where its output would go.
void keep_log_if_unseen(bool started_by_player) {
    const auto errors = platform::standard_error_kind();
    if (errors == platform::StreamKind::missing ||
        (errors == platform::StreamKind::device && started_by_player)) {
        home::redirect_log();
    }
}

void note_start_of_installed_copy() {
    const auto program = platform::program_path();
    home::append_update_log(fmt::format("start version {} exe {}", home::installed_version_text(),
                                        program ? program->native() : ""));
    if (auto reason = home::guest_update_block_reason()) {
        home::append_update_log("update not looked for: " + *reason);
    }
}

// Names this process as the user of its guest folder, which is otherwise taken for abandoned and deleted.
Result<> claim_guest_folder() {
    const auto folder = home::resolve_data_dir();
    const std::uint32_t id = platform::process_id();
    const auto claim = [&] {
        auto written = guests::write_guest_pid_file(folder, id);
        return written || guests::read_guest_pid(folder) == id ? Result<>() : written;
    };
    return platform::retry({.max_attempts = 20, .pause = retry_pause}, claim,
                           [](const Error&) { return true; });
}

// Lets the next start delete the folder of this window at once, should it crash.
void hold_guest_folder() {
    // Never freed: only the end of the process may release it.
    static const auto& lock = *new auto(guests::lock_guest_folder(home::resolve_data_dir()));
    if (!lock) log_line("[guest] this window's folder could not be locked: {}", lock.error().message());
}

// Lets the windows that are opened from this one ask it, and change its storage until the end. Clears away
// what earlier ones left behind.
std::shared_ptr<guests::GuestServer> serve_guests(const std::stop_token& end) {
    // Without a thread the next start sweeps.
    static_cast<void>(platform::start_detached_thread("start-sweep", [] {
        guests::sweep_ended_guest_folders(guests::guest_root_dir());
        media::remove_left_inputs();
        catalog::remove_abandoned_copies(catalog::ytdlp_exe_path(home::resolve_data_dir()));
    }));
    const auto notify = [] { host::emit_module_event("mpv", "window", JsonObject()); };
    const auto queue_changes = [notify, end] { guests::queue_guest_changes(notify, end); };
    if (auto started = platform::start_detached_thread("guest-changes", queue_changes); !started) {
        log_line("[guest] changes of other windows wait for the end: {}", started.error().message());
    }
    return guests::GuestServer::start(guests::guest_pipe_name(home::resolve_data_dir()), notify);
}

int exit_code_of(const host::Closed& closed) {
    log_line("[quorvane] exit clean={}", closed.clean);
    return closed.clean ? 0 : 1;
}

// Another player has the data folder and does not answer, or shows its windows on another display. A further
// window works in a folder of its own, and so harms nothing there.
int open_further_window(const std::vector<std::string>& sources) {
    log_line("[quorvane] another player has the data folder and cannot open this: a further window opens");
    platform::set_environment("QV_GUEST_APART", "1");
    if (auto opened = guests::launch_guest_window(sources); !opened) {
        log_line("{}", opened.error().message());
        return 2;
    }
    return 0;
}

int exit_code_of(const host::HandedOver& handed_over) {
    home::append_update_log(
        fmt::format("launch handed to the running instance, exit {}", handed_over.exit_code));
    return handed_over.exit_code;
}

// Logging out, Ctrl+C and `kill` end the player as its viewer would, so that nothing is lost.
void close_on_request(host::Window& window) {
    const auto done = platform::on_end_request([&window](std::string_view reason) {
        log_line("[quorvane] asked to end: {}", reason);
        window.window().request_close();
    });
    if (!done) log_line("[quorvane] requests to end will cut it short: {}", done.error().message());
}

// A player that has no window any more must not go on casting, converting and uploading for as long as a disk
// stays silent.
void limit_exit() {
    const auto cut_short = [] {
        std::this_thread::sleep_for(exit_timeout);
        const auto report = [] {
            log_line(
                "[quorvane] the exit is cut short, as a disk may be silent: the latest settings may be lost");
        };
        // The log may lie on that disk as well, and would then keep this thread waiting.
        static_cast<void>(platform::start_detached_thread("exit-report", report));
        std::this_thread::sleep_for(500ms);
        std::_Exit(1);
    };
    if (auto started = platform::start_detached_thread("exit-limit", cut_short); !started) {
        log_line("[quorvane] the exit has no time limit: {}", started.error().message());
    }
}

// What the program holds from before its window opens until after it has closed.
struct Running {
    const Subsystems& subsystems;
    std::unique_ptr<guests::StorageHold> storage;  // null in a guest window
    std::shared_ptr<guests::GuestServer> guest_server;
    std::stop_source end;
    std::optional<std::stop_callback<void (*)()>> exit_limit;
    windows::CoreEnd core_end;
    std::future<void> receivers_end;
};

// One that mpv has written, but that never got to the clipboard. It may show a private film. A newer one may
// be another player's on its way, and then this returns false.
bool delete_clipboard_picture() {
    const auto picture = home::clipboard_picture();
    const auto info = picture ? platform::file_info(*picture) : fail(picture.error());
    if (!info) return true;
    if (info->modified >= std::chrono::system_clock::now() - longest_copying) return false;
    static_cast<void>(platform::remove_file(*picture));
    return true;
}

// A crash may have left it a moment ago.
void delete_left_clipboard_picture() {
    if (delete_clipboard_picture()) return;
    const auto delete_later = [] {
        std::this_thread::sleep_for(longest_copying);
        delete_clipboard_picture();
    };
    static_cast<void>(platform::start_detached_thread("left-picture", delete_later));  // else at the exit
}

// Runs once on the window's thread, when the main window exists.
void window_setup_hook(Running& running, host::Window& window) {
    const auto& player = running.subsystems.player;
    window.provide_layer("video", [player] { return player->layer.video_layer_factory(); });
    window.provide_layer("preview", [layer = running.subsystems.preview_layer] {
        return windows::PreviewLayer::host_layer(layer);
    });
    if (player->route == windows::OutputRoute::layer) window.fill_client_area("video");
    player->window = &window;
    player->effects = &windows::WindowEffects::install(player, window);
    close_on_request(window);
    running.exit_limit.emplace(host::closing_token(), limit_exit);
    home::log_start_mark(
        fmt::format("setup: the window's handle, visible {}", window.window().state().visible));
    home::claim_mpv_log_folder();  // not earlier: a launch that is handed over leaves the log alone
    windows::remove_left_place_folders();
    running.subsystems.media->screen_frame.sweep_poster_frame_files();  // a crash leaves the last one
    if (running.storage) delete_left_clipboard_picture();               // likewise
    running.subsystems.casting->open_cache_in_background();
    system::start_file_type_registration_thread();
    if (running.storage) running.guest_server = serve_guests(running.end.get_token());
    if (home::installed_layout_present()) running.subsystems.updates->start_delayed_update();
}

// Goes on beside the rest of the exit: a disk may have stopped answering, such as one in a machine that
// sleeps.
std::future<void> run_beside_exit(std::string_view thread, std::function<void()> work) {
    const auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
    auto done = task->get_future();
    if (!platform::start_detached_thread(thread, [task] { (*task)(); })) (*task)();
    return done;
}

// Runs when the interface's script has ended. The settings are saved next, which takes as long as a disk is
// silent: no film may play on until then, here or on a television.
void script_end_hook(Running& running) {
    const auto& subsystems = running.subsystems;
    running.core_end = windows::begin_to_destroy_mpv_core(subsystems.player);
    running.receivers_end =
        run_beside_exit("receivers-end", [renderers = subsystems.renderers, casting = subsystems.casting] {
            renderers->stop_dlna_at_exit();
            casting->disconnect_cast_session();
        });
}

// Runs when the host has ended, in whatever way. A core that is left behind makes the end unclean.
void run_exit_cleanup(Running& running, Result<host::End>& end) {
    if (running.guest_server) running.guest_server->stop();
    running.end.request_stop();
    running.storage.reset();
    const platform::Deadline deadline = cleanup_timeout;
    if (running.receivers_end.valid()) running.receivers_end.wait();
    running.subsystems.casting->shut_down();
    const auto torrents_end = run_beside_exit(
        "torrents-end", [torrents = running.subsystems.torrents] { torrents->pause_for_exit(); });
    const platform::Deadline torrents_deadline = torrents_end_timeout;
    auto* closed = end ? std::get_if<host::Closed>(&*end) : nullptr;
    // By now there may be a thread for it.
    if (!running.core_end.valid())
        running.core_end = windows::begin_to_destroy_mpv_core(running.subsystems.player);
    const bool core_has_ended = windows::has_mpv_core_ended(
        std::move(running.core_end), std::chrono::ceil<std::chrono::milliseconds>(deadline.remaining()));
    if (closed && !core_has_ended) closed->clean = false;
    if (torrents_end.wait_until(torrents_deadline.at()) != std::future_status::ready) {
        log_line("[torrent] the disk does not answer: the latest pieces are not recorded");
    }
    windows::finish_places_work(deadline);
    running.subsystems.media->screen_frame.discard();
    delete_clipboard_picture();
    media::remove_own_inputs();
    if (closed) running.subsystems.updates->apply_update_at_quit();
}

Result<host::End> run_interface(const Subsystems& subsystems, host::Setup setup, commands::Launch launch,
                                std::unique_ptr<guests::StorageHold> storage) {
    Running running{.subsystems = subsystems, .storage = std::move(storage)};
    const bool opens_film = !setup.arguments.empty();
    setup.on_window_ready = [&](host::Window& window) {
        window_setup_hook(running, window);
        // Not earlier: the window's threads could start only between two libraries.
        if (opens_film) windows::begin_to_load_libmpv(subsystems.player->libmpv);
    };
    setup.on_display_change = [player = subsystems.player](std::uint64_t window,
                                                           const host::DisplayInfo& display) {
        windows::display_change_hook(*player, window, display);
    };
    // Its log gets all that the interface prints.
    setup.mask_printed = [has_log = home::log_file_path().has_value()](std::string& text, bool is_error) {
        if (is_error || has_log) home::hide_private_films_in(text);
    };
    setup.on_later_launch = [](std::vector<std::string> sources) {
        host::emit_module_event("mpv", "open", JsonObject{{"sources", to_json(std::move(sources))}});
        return 0;
    };
    setup.plugin_fetch = [gate = subsystems.gate](const host::Caller& caller, const std::string& url,
                                                  Json options) {
        return plugins::plugin_fetch(*gate, caller, url, std::move(options));
    };
    setup.plugin_installation = [folders = subsystems.gate->folders](const std::string& isolate) {
        return plugins::find_installation(folders, isolate);
    };
    QV_TRY(setup.modules, all_commands(std::move(launch), subsystems));
    setup.on_script_end = [&] { script_end_hook(running); };
    auto end = host::run(std::move(setup));
    run_exit_cleanup(running, end);
    return end;
}

int run_player(std::span<const std::string> arguments, bool restarted) {
    if (started_by_installer(arguments)) {
        run_installer_hook(arguments);
        return 0;
    }
    const bool installed = home::installed_layout_present();
    const bool guest = home::guest_dir_env_is_set();
    if (!guest) make_own_folders();
    if (installed) home::route_updater_records();
    const platform::StartStep updater = pass_updater_start_step(arguments);
    if (installed) keep_log_if_unseen(restarted || updater.restarted || guest);
    if (installed) note_start_of_installed_copy();
    move_old_caches();
    system::sweep_import_staging_in_background(home::resolve_data_dir());

    std::unique_ptr<guests::StorageHold> storage;
    if (!guest) {
        storage = guests::StorageHold::take(home::resolve_data_dir());
        if (!storage) return open_further_window(start_sources(arguments));
    } else if (auto claimed = claim_guest_folder(); !claimed) {
        log_line("[guest] this window's folder could not be named as its own, and it does not start: {}",
                 claimed.error().message());
        return 1;
    }
    if (guest) hold_guest_folder();
    // Never freed: threads that are left behind may still use them.
    static const auto& subsystems =
        *new Subsystems(home::resolve_data_dir(), home::resolve_cache_dir(), home::built_in_services());
    if (updater.update_failed) subsystems.updates->note_failed_update();
    if (!arguments.empty() && arguments.front() == "--thumb-selftest") {
        return media::run_thumb_selftest(*subsystems.media, arguments.subspan(1));
    }
    if (!arguments.empty() && arguments.front() == "--preview-selftest") {
        return windows::run_preview_selftest(subsystems.player->libmpv, *subsystems.media,
                                             arguments.subspan(1));
    }
    home::log_start_mark("main");

    auto sources = start_sources(arguments);
    for (std::string& file : guests::take_guest_files()) sources.push_back(std::move(file));

    host::Setup setup;
    if (installed) {
        setup.title = fmt::format("{} {}", setup.title, home::installed_version_text());
        home::append_update_log("title " + setup.title);
    }
    setup.package = home::resolve_ui_package_path();
    setup.data_folder = home::resolve_data_dir();
    setup.visible = !home::switch_is_on("QVUI_HIDDEN");
    setup.exact_feedback = home::switch_is_on("QVUI_EXACT_FEEDBACK");
    setup.single_instance = installed && !guest;
    setup.arguments = sources;

    const auto end =
        run_interface(subsystems, std::move(setup),
                      {sources, fullscreen_requested_on_command_line(arguments)}, std::move(storage));
    if (!end) {
        log_line("{}", end.error().message());
        home::append_update_log("start failed: " + end.error().message());
        // With a window there, the interface is at fault: a newer version is the cure, and nobody else in
        // this copy would look for it.
        if (installed && subsystems.player->window) {
            platform::stop_following_end_requests();  // the window is gone that would close
            subsystems.updates->update_unattended();
        }
        return 2;
    }
    if (std::holds_alternative<host::Unanswered>(*end)) return open_further_window(sources);
    if (const auto* handed_over = std::get_if<host::HandedOver>(&*end)) return exit_code_of(*handed_over);
    return exit_code_of(std::get<host::Closed>(*end));
}

}  // namespace

int run_player_process(std::vector<std::string> arguments) {
    if (arguments.size() == 1 && arguments.front() == host::isolate_argument)
        return host::run_isolate_process();
    if (const auto exit_code = windows::run_link_search(arguments)) return *exit_code;
    if (const auto exit_code = windows::run_disc_trial(arguments)) return *exit_code;
    platform::start_heap_on_huge_pages();
    platform::prepare_to_start_programs();
    const bool restarted = wait_for_predecessor();
    const int exit_code = run_player(arguments, restarted);
    if (home::guest_dir_env_is_set()) guests::leave_guest_folder(home::resolve_data_dir());
    return exit_code;
}

}  // namespace qv::app
