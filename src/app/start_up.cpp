#include "src/app/start_up.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <variant>

#include "base/json_record.h"
#include "base/numbers.h"
#include "host/isolate_process.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/heap.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/retry.h"
#include "src/app/cache_migration.h"
#include "src/app/command_line.h"
#include "src/app/installer_hooks.h"
#include "src/app/run_interface.h"
#include "src/guests/guest_folder.h"
#include "src/guests/new_window.h"
#include "src/home/folders.h"
#include "src/home/installed_version.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/logs/updater_log.h"
#include "src/home/services.h"
#include "src/home/switches.h"
#include "src/media/services/thumb_selftest.h"
#include "src/system/import_v1/staging.h"
#include "src/update/state/updates.h"
#include "src/windows/mpv/disc_trial.h"
#include "src/windows/playback/link_search.h"
#include "src/windows/preview/preview_selftest.h"

namespace qv::app {

namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr auto retry_pause = 50ms;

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
    // Whoever writes there reports it; the log has no file yet.
    const auto make = [](const auto& folder) {
        return platform::create_folders(folder, platform::Access::owner_only);
    };
    static_cast<void>(make(home::resolve_data_dir()));
    platform::run_with_timeout("own-cache", home::cache_patience,
                               [make, folder = home::resolve_cache_dir()] { return make(folder); });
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
        storage = guests::StorageHold::take(home::follow_portable_root(home::resolve_data_dir()));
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
    setup.data_folder = home::follow_portable_root(home::resolve_data_dir());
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
