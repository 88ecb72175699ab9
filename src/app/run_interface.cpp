#include "src/app/run_interface.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <future>
#include <optional>
#include <stop_token>
#include <string_view>
#include <thread>
#include <utility>
#include <variant>

#include "base/json_record.h"
#include "host/event_sink.h"
#include "host/module.h"
#include "host/window.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "platform/program.h"
#include "platform/threads.h"
#include "src/app/all_commands.h"
#include "src/cast/state/cast_state.h"
#include "src/catalog/ytdlp/ytdlp_program.h"
#include "src/dlna/state/dlna_state.h"
#include "src/guests/first_player.h"
#include "src/guests/guest_folder.h"
#include "src/guests/guest_server.h"
#include "src/guests/waiting_changes.h"
#include "src/home/clipboard_picture.h"
#include "src/home/folders.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/media/ffmpeg/unnamed_inputs.h"
#include "src/media/services/media_services.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/gate.h"
#include "src/plugins/gate/plugin_fetch.h"
#include "src/system/file_types/own_registration.h"
#include "src/torrent/session/torrent_module.h"
#include "src/update/state/updates.h"
#include "src/windows/effects/window_effects.h"
#include "src/windows/mpv/lib_mpv.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/place_folder.h"
#include "src/windows/playback/places_disk.h"

namespace qv::app {

namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr auto cleanup_timeout = 8s;
constexpr auto torrents_end_timeout = 5s;  // within the clean-up

// Lets the windows that are opened from this one ask it, and change its storage until the end. Clears away
// what earlier ones left behind.
std::shared_ptr<guests::GuestServer> serve_guests(const std::stop_token& end) {
    // Without a thread the next start sweeps.
    static_cast<void>(platform::start_detached_thread("start-sweep", [] {
        guests::sweep_ended_guest_folders(guests::guest_root_dir());
        media::remove_left_inputs();
        home::remove_left_clipboard_pictures();
        catalog::remove_abandoned_copies(catalog::ytdlp_exe_path(home::resolve_data_dir()));
    }));
    const auto notify = [] { host::emit_module_event("mpv", "window", JsonObject()); };
    const auto queue_changes = [notify, end] { guests::queue_guest_changes(notify, end); };
    if (auto started = platform::start_detached_thread("guest-changes", queue_changes); !started) {
        log_line("[guest] changes of other windows wait for the end: {}", started.error().message());
    }
    return guests::GuestServer::start(guests::guest_pipe_name(home::resolve_data_dir()), notify);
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
    platform::run_with_timeout("own-cache", home::cache_patience, [media = running.subsystems.media] {
        home::claim_mpv_log_folder();  // not earlier: a launch that is handed over leaves the log alone
        media->screen_frame.sweep_poster_frame_files();  // a crash leaves the last one
        return true;
    });
    windows::remove_left_place_folders();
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
    home::remove_own_clipboard_picture();
    media::remove_own_inputs();
    if (closed) running.subsystems.updates->apply_update_at_quit();
}

}  // namespace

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

}  // namespace qv::app
