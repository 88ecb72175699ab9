#include "src/guests/new_window.h"

#include <fmt/core.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <mutex>
#include <set>
#include <string>
#include <system_error>
#include <utility>

#include "base/json_record.h"
#include "host/module.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/random.h"
#include "platform/threads.h"
#include "src/guests/first_player.h"
#include "src/guests/guest_folder.h"
#include "src/home/folders.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/switches.h"

namespace qv::guests {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::log_line;

// What a window begins with a copy of. The copies go when it closes.
constexpr const char* guest_folder_items[] = {
    "localStorage.json",
    "default-handlers.json",
    "preview-verdicts.json",
    "opensubtitles.key",
};

// In each window's folder, for those that are opened after it.
constexpr const char* number_file = "guest.index";

// A folder for a window that does not run yet. Deleted again unless the window keeps it.
class NewFolder {
public:
    static Result<NewFolder> make(const fs::path& root) {
        // One at a time, so that windows which are opened together get different numbers.
        static auto& mutex = *new std::mutex;
        const std::scoped_lock lock(mutex);
        std::ptrdiff_t number = 1;
        std::set<std::string> taken;
        for (const auto& entry : platform::readable_entries(root)) {
            if (!entry.is(platform::FileKind::folder)) continue;
            ++number;
            taken.insert(platform::read_file(entry.path / number_file, 20).value_or(""));
        }
        // Once an earlier window has closed, a later one may have the number that follows from the count.
        while (taken.contains(std::to_string(number))) ++number;
        QV_TRY(platform::create_folders(root));
        NewFolder folder(root / fmt::format("{:016x}", platform::random_number<std::uint64_t>()), number);
        QV_TRY(platform::create_folder(folder.path, platform::Access::owner_only));
        QV_TRY(platform::create_file(folder.path / number_file, std::to_string(number)));
        return folder;
    }

    NewFolder(NewFolder&& other) noexcept : path(std::exchange(other.path, {})), number(other.number) {}
    ~NewFolder() {
        // What stays is left to the next sweep.
        if (!path.empty()) static_cast<void>(platform::remove_tree(path));
    }
    fs::path keep() { return std::exchange(path, {}); }

    fs::path path;
    const std::ptrdiff_t number;  // of the window, among those that are open

private:
    NewFolder(fs::path at, std::ptrdiff_t own_number) : path(std::move(at)), number(own_number) {}
};

// What the interface has just changed belongs into the copy that the window begins with.
void wait_for_storage() {
    std::promise<void> saved;
    const auto done = saved.get_future();  // ready at once when nobody has a storage open
    host::when_storage_is_saved([saved = std::move(saved)]() mutable { saved.set_value(); });
    done.wait_for(1s);
}

Result<> copy_settings(const fs::path& from, const fs::path& to) {
    for (const char* item : guest_folder_items) {
        auto copied = platform::copy_tree(from / item, to / item);
        if (!copied && platform::path_exists(from / item)) return copied;
    }
    return {};
}

// All windows compile their shaders once. A window that cannot reach the others' has its own.
void share_shaders(const fs::path& root, const fs::path& cache) {
    std::error_code unknown;
    const fs::path shaders = fs::absolute(root, unknown).parent_path() / "shaders";
    if (!unknown && platform::create_folders(shaders)) {
        // Without the link the window compiles its own.
        static_cast<void>(platform::link_path(shaders, cache / "shaders"));
    }
}

// A scripted test drive belongs to the first window that is opened, and the others are nobody's business.
bool test_drive_is_taken() {
    static std::atomic_flag taken;
    return !platform::environment_bytes("QVUI_GUEST_SEQ") || taken.test_and_set();
}

// The system takes no variable of 128 KiB, and a thousand films may need more: their list comes in parts.
constexpr std::size_t longest_part = 100'000;

std::string files_variable(std::size_t part) {
    return part == 0 ? "QV_GUEST_FILES" : fmt::format("QV_GUEST_FILES_{}", part);
}

platform::Command guest_command(fs::path program, const std::vector<std::string>& paths,
                                const NewFolder& folder, const fs::path& root) {
    const auto output = home::log_file_path() ? platform::Stream::none : platform::Stream::same;
    platform::Command command{.program = std::move(program),
                              .environment = {{"QV_GUEST_DIR", folder.path},
                                              {"QV_GUEST_INDEX", std::to_string(folder.number)},
                                              {"QV_GUEST_ROOT", root},
                                              {"QV_GUEST_ORIGIN", home::resolve_first_player_dir()},
                                              {"QVUI_GLASS_SEQ", std::nullopt},
                                              {"QVUI_FS_TEST", std::nullopt}},
                              .output = output,
                              .errors = output,
                              .life = platform::Life::on_its_own};
    const std::string files = write_json(to_json(paths));
    for (std::size_t part = 0; part * longest_part < files.size(); ++part)
        command.environment.push_back(
            {files_variable(part), files.substr(part * longest_part, longest_part)});
    if (test_drive_is_taken()) command.environment.push_back({"QVUI_GUEST_SEQ", std::nullopt});
    return command;
}

Result<> start_window(const std::vector<std::string>& paths, std::function<void()> when_closed) {
    const fs::path root = guest_root_dir();
    sweep_ended_guest_folders(root);
    QV_TRY(NewFolder folder, NewFolder::make(root));
    // From now on no sweep takes the folder for abandoned.
    QV_TRY(write_guest_pid_file(folder.path, platform::process_id()));
    QV_TRY(platform::create_folder(folder.path / "cache"));
    wait_for_storage();
    QV_TRY(copy_settings(home::resolve_first_player_dir(), folder.path));
    share_shaders(root, folder.path / "cache");

    QV_TRY(const auto program, platform::program_path());
    QV_TRY(const auto started, platform::start_program(guest_command(program, paths, folder, root)));
    const platform::Process window = started.process;
    if (auto named = write_guest_pid_file(folder.path, window.id()); !named) {
        window.kill();
        window.wait();
        return named;
    }
    log_line("[guest] a window started: pid {} index {} by pid {}", window.id(), folder.number,
             platform::process_id());
    // Without a thread for it the folder is left to the next sweep.
    static_cast<void>(platform::start_detached_thread(
        "guest-watch", [window, path = folder.keep(), when_closed = std::move(when_closed)] {
            watch_guest_window(window, path);
            if (when_closed) when_closed();
        }));
    return {};
}

}  // namespace

Result<> launch_guest_window(const std::vector<std::string>& paths, std::function<void()> when_closed) {
    if (home::guest_dir_env_is_set() && !home::switch_is_on("QV_GUEST_APART")) {
        const auto asked =
            ask_first_player(guest_pipe_name(home::resolve_first_player_dir()), write_json(to_json(paths)));
        if (!asked || *asked == AskOutcome::done) {
            log_line("[guest] a window asked of the first player: {}",
                     asked ? "Ok(())" : fmt::format("Err({})", write_json(asked.error().message())));
            return asked ? Result<>() : fail(asked.error());
        }
    }
    return with_context(start_window(paths, std::move(when_closed)), "new window");
}

std::vector<std::string> take_guest_files() {
    std::string files;
    for (std::size_t part = 0; const auto text = platform::environment_bytes(files_variable(part)); ++part) {
        files += *text;
        platform::remove_environment(files_variable(part));
    }
    return read_json<std::vector<std::string>>(files).value_or(std::vector<std::string>());
}

}  // namespace qv::guests
