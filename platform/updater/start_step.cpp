#include "platform/updater/start_step.h"

#include <atomic>
#include <optional>

#include "platform/environment.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/updater/installation.h"

namespace qv::platform {

namespace fs = std::filesystem;

namespace {

// Held until the process ends. Null in a copy that is not installed.
std::atomic<const FileLock*> running_lock = nullptr;

struct Home {
    Installation copy;
    fs::path program;  // in "current"
};

// An update may have moved this program to "staging", and deleted it there, while its libraries were loading.
std::optional<Home> find_home() {
    const auto program = program_path();
    if (!program) return std::nullopt;
    if (const auto copy = Installation::own()) return Home{*copy, *program};
    const Installation copy(program->parent_path().parent_path().parent_path());
    if (program->parent_path() != copy.staging()) return std::nullopt;
    const auto manifest = copy.manifest();
    if (!manifest) return std::nullopt;
    return Home{copy, copy.current() / manifest->program};
}

// The helper reports to the updater log by itself. False when the update still waits after that.
bool apply_waiting_update(const Installation& copy) {
    if (!path_exists(copy.waiting_note()) || !FileLock::try_exclusive(copy.running_lock())) return true;
    const auto helper = start_program(
        {.program = copy.helper(), .arguments = {"apply", copy.root()}, .life = Life::on_its_own});
    if (helper) {
        helper->process.wait();
    } else {
        log_warn(updater_log_target, "the helper does not start: {}", helper.error().message());
    }
    return !path_exists(copy.waiting_note());
}

}  // namespace

// Without a name, or a folder of that name, the process stays where it is.
WorkingFolder::WorkingFolder() {
    std::error_code unnamed;
    name_ = fs::current_path(unnamed);
}

void WorkingFolder::enter_again() const {
    std::error_code gone;
    fs::current_path(name_, gone);
}

StartStep run_start_step(std::span<const std::string> arguments, WaitingUpdate waiting) {
    const auto restart = environment_text(restart_variable);
    remove_environment(restart_variable);
    const auto home = find_home();
    if (!home) return {};

    const WorkingFolder working_folder;
    StartStep step{.restarted = restart.has_value(),
                   .updated = restart == restart_updated,
                   .update_failed = restart == restart_unchanged};
    if (waiting == WaitingUpdate::apply && !restart) step.update_failed = !apply_waiting_update(home->copy);
    // Waits for a helper that is at work.
    if (auto lock = FileLock::shared(home->copy.running_lock())) {
        running_lock = new FileLock(*std::move(lock));
    } else {
        log_info(updater_log_target, "this copy is not marked as running: {}", lock.error().message());
    }
    if (program_has_left(home->program)) {
        working_folder.enter_again();
        set_environment(restart_variable, restart_updated);
        const Error failure = replace_program(home->program, arguments);
        remove_environment(restart_variable);
        log_error(updater_log_target, "the new version does not start: {}", failure.message());
    }
    step.first_run = remove_file(home->copy.first_run_marker()).has_value();
    return step;
}

bool other_windows_are_open() {
    const FileLock* lock = running_lock;
    return lock && lock->is_shared_with_others();
}

}  // namespace qv::platform
