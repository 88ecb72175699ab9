#include "src/system/file_types/own_registration.h"

#include "platform/log.h"
#include "platform/program.h"
#include "platform/threads.h"
#include "src/home/folders.h"
#include "src/home/logs/updater_log.h"
#include "src/system/file_types/associations.h"

namespace qv::system {

namespace {

AssociationState own_state() {
    const auto program = platform::program_path();
    return program ? read_association_state(*program) : AssociationState::none;
}

Result<> set_registered(bool on) {
    QV_TRY(const auto program, platform::program_path());
    return on ? register_file_associations(program) : unregister_file_associations(program);
}

void log_failure(const Error& error) { platform::log_line("[shell] file types: {}", error.message()); }

void file_type_registration_thread() {
    if (own_state() == AssociationState::all) return;
    if (const auto done = set_registered(true); !done) return log_failure(done.error());
    platform::log_line("[shell] file types registered (scheme {})", registration_scheme);
}

Result<AssociationState> shell_handler_set(bool on) {
    if (!home::portable_root()) return fail("not a portable copy");
    if (home::guest_dir_env_is_set()) {
        return fail("a window opened by another player does not register the file types");
    }
    QV_TRY(set_registered(on));
    return own_state();
}

}  // namespace

void start_file_type_registration_thread() {
    if (!home::installed_layout_present() || home::portable_root() || home::guest_dir_env_is_set()) return;
    const auto started = platform::start_detached_thread("file-types", file_type_registration_thread);
    if (!started) log_failure(started.error());
}

void register_file_types_from_hook() {
    if (home::portable_root() && own_state() != AssociationState::all) {
        return home::append_update_log("file types: a portable copy, not registered");
    }
    const auto done = set_registered(true);
    home::append_update_log(done ? "file types registered" : "file types: " + done.error().message());
}

void unregister_file_types_from_hook() {
    if (const auto done = set_registered(false); !done) {
        home::append_update_log("file types: " + done.error().message());
    }
}

void add_file_type_commands(commands::Commands& commands) {
    commands.implement("mpv", "shellHandlerState", own_state);
    commands.implement("mpv", "shellHandlerSet", shell_handler_set);
}

}  // namespace qv::system
