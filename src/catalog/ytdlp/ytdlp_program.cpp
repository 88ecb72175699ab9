#include "src/catalog/ytdlp/ytdlp_program.h"

#include <fmt/core.h>

#include <chrono>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "host/event_sink.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/program.h"

namespace qv::catalog {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view managed_name = "yt-dlp.exe";
constexpr std::string_view staged_prefix = "yt-dlp-staged-";  // then the process, "-" and its own number

// To update itself it downloads some 35 MB and says nothing meanwhile, so this is for a slow line.
constexpr std::chrono::hours update_timeout{1};
constexpr std::chrono::minutes version_timeout{5};

std::vector<fs::path> program_folders() {
    auto folders = platform::split_search_path(platform::environment_bytes("PATH").value_or(""));
    auto home = platform::environment_bytes("HOME");
    if (!home) home = platform::environment_bytes("USERPROFILE");
    if (home) folders.insert(folders.end(), {fs::path(*home) / "bin", fs::path(*home) / ".local/bin"});
    if (const auto local = platform::environment_bytes("LOCALAPPDATA")) {
        folders.insert(folders.end(),
                       {fs::path(*local) / "Microsoft/WinGet/Links", fs::path(*local) / "Programs"});
    }
    std::erase_if(folders, [](const fs::path& folder) { return !folder.is_absolute(); });
    return folders;
}

// In the program's own folder: yt-dlp obeys the "yt-dlp.conf" of the current one, which may have come with a
// download and can name commands to run.
Result<platform::Finished> run_with(const fs::path& program, std::string argument,
                                    platform::Deadline deadline) {
    std::error_code error;
    const fs::path absolute = fs::absolute(program, error);
    if (error) return fail(Error::from_system(error.value()));
    return platform::run_program(
        {.program = absolute, .arguments = {std::move(argument)}, .folder = absolute.parent_path()}, deadline,
        host::closing_token());
}

std::string last_line(std::string_view text) {
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (text.ends_with('\r')) text.remove_suffix(1);
    return lossy_utf8(text.substr(text.rfind('\n') + 1));
}

fs::path staged_path(const fs::path& folder, std::uint64_t number) {
    return folder / fmt::format("{}{}-{}.exe", staged_prefix, platform::process_id(), number);
}

Result<> write_durably(const fs::path& path, const Bytes& program) {
    QV_TRY(const auto file,
           platform::File::open(path, platform::OpenFor::emptying, platform::Access::program));
    QV_TRY(file.write_at(0, program));
    return file.flush();
}

Result<std::string> try_out_and_move(const fs::path& part, const fs::path& staged, const fs::path& target) {
    QV_TRY(platform::rename_path(part, staged));
    auto version = read_tool_version(staged);
    if (!version) return fail("the downloaded file does not run");
    QV_TRY(platform::rename_path(staged, target));
    return *std::move(version);
}

// As self_update_ytdlp.
Result<std::optional<std::string>> update_and_move(const fs::path& staged, const fs::path& managed_copy) {
    QV_TRY(platform::copy_plain_file(managed_copy, staged));
    const auto run = run_with(staged, "-U", update_timeout);
    auto version = read_tool_version(staged);
    if (!version && host::closing_token().stop_requested()) return fail("the player closes");
    if (!version) return std::nullopt;
    if (!run) return fail(run.error());
    if (run->exit_code != 0) {
        const std::string reason = last_line(run->errors);
        return fail(reason.empty() ? "update failed" : reason);
    }
    QV_TRY(const auto file, platform::File::open(staged, platform::OpenFor::reading));
    QV_TRY(file.flush());
    QV_TRY(platform::rename_path(staged, managed_copy));
    return version;
}

}  // namespace

fs::path ytdlp_exe_path(const fs::path& data_folder) { return data_folder / "bin" / managed_name; }

YtdlpStatus ytdlp_status(const fs::path& managed_copy) {
    std::vector<fs::path> folders = program_folders();
    folders.insert(folders.begin(), managed_copy.parent_path());
    for (const std::string_view name : {managed_name, std::string_view("yt-dlp")}) {
        for (const fs::path& folder : folders) {
            const fs::path candidate = folder / name;
            if (!platform::is_file(candidate)) continue;
            return {.path = path_text(candidate), .managed = platform::same_path(candidate, managed_copy)};
        }
    }
    return {};
}

Result<platform::FileLock> lock_managed_copy(const fs::path& managed_copy) {
    const fs::path folder = managed_copy.parent_path();
    QV_TRY(platform::create_folders(folder.parent_path()));
    auto lock = platform::FileLock::try_exclusive(fs::path(folder) += ".lock");
    if (!lock && lock.error().kind() == ErrorKind::busy) return fail("busy", ErrorKind::busy);
    return lock;
}

void remove_abandoned_copies(const fs::path& managed_copy) {
    for (const platform::FolderEntry& entry : platform::readable_entries(managed_copy.parent_path())) {
        const std::string name = entry.name();
        std::string_view rest = name;
        if (!take_prefix(rest, staged_prefix)) continue;
        const auto process = parse_number<std::uint32_t>(take_until(rest, '-'));
        if (process && platform::wait_for_process(*process, std::chrono::seconds(0))) {
            static_cast<void>(platform::remove_file(entry.path));  // the next time, then
        }
    }
}

std::optional<std::string> read_tool_version(const fs::path& program) {
    const auto run = run_with(program, "--version", version_timeout);
    if (!run || run->exit_code != 0 || trim(run->output).empty()) return std::nullopt;
    return lossy_utf8(trim(run->output));
}

Result<std::optional<std::string>> self_update_ytdlp(const fs::path& managed_copy, std::uint64_t number) {
    const fs::path staged = staged_path(managed_copy.parent_path(), number);
    remove_abandoned_copies(managed_copy);
    auto version = update_and_move(staged, managed_copy);
    // yt-dlp puts the latter two beside itself. What is left of the three is of no use.
    for (const char* suffix : {"", ".new", ".old"})
        static_cast<void>(platform::remove_file(fs::path(staged) += suffix));
    return version;
}

Result<std::string> stage_ytdlp_download(const fs::path& target, const Bytes& program, std::uint64_t number) {
    const fs::path folder = target.parent_path();
    const fs::path staged = staged_path(folder, number);
    const fs::path part = fs::path(staged).replace_extension("part");
    QV_TRY(platform::create_folders(folder));
    remove_abandoned_copies(target);
    const auto written = write_durably(part, program);
    auto version = written ? try_out_and_move(part, staged, target) : fail(written.error());
    if (!version) {
        // One of the two is gone already, and the first failure is the one to report.
        for (const fs::path& file : {part, staged}) static_cast<void>(platform::remove_file(file));
    }
    return version;
}

}  // namespace qv::catalog
