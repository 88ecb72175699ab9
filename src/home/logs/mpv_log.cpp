#include "src/home/logs/mpv_log.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>
#include <string_view>
#include <vector>

#include "base/numbers.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "src/home/folders.h"
#include "src/home/logs/log_redirection.h"

namespace qv::home {

namespace {

namespace fs = std::filesystem;

fs::path log_in(const fs::path& folder) { return folder / "mpv.log"; }
fs::path marker_in(const fs::path& folder) { return folder / "mpv.private-from"; }
fs::path film_marker_in(const fs::path& folder) { return folder / "mpv.private-film"; }

// Without its marker a crash would leave a private log open, so a failure is worth a line.
void write_marker(const fs::path& marker, std::string_view content) {
    Result<> written = platform::create_folders(marker.parent_path());
    if (written) written = platform::replace_file(marker, content, {.durable = false});
    if (written) return;
    platform::log_warn("logs", "{} cannot be written, so a crash would leave mpv's log unmasked: {}",
                       marker.filename().native(), written.error().message());
}

// A file that is not there needs no moving or deleting.
void log_failure(std::string_view what, const Result<>& done) {
    if (done || done.error().kind() == ErrorKind::not_found) return;
    platform::log_warn("logs", "{}: {}", what, done.error().message());
}

// Puts a copy in the log's place: whoever has the log open writes into a file without a name from now on.
Result<> cut_off_writer(const fs::path& log) {
    const fs::path copy = fs::path(log).concat(".part");
    Result<> done = platform::copy_plain_file(log, copy);
    if (done) done = platform::rename_path(copy, log);
    if (!done) log_failure("a copy of mpv's log stays", platform::remove_file(copy));
    return done;
}

std::atomic<int>& own_number() {
    static std::atomic<int> number = 1;
    return number;
}

fs::path numbered_folder(int number) {
    // Whole, as note_mpv_log() keeps the path of mpv's log.
    const fs::path first = platform::absolute_path(resolve_cache_dir() / "logs");
    return number == 1 ? first : first / std::to_string(number);
}

void discard_log(const fs::path& folder) {
    log_failure("mpv's last log stays", platform::remove_file(log_in(folder)));
    for (const fs::path& marker : {marker_in(folder), film_marker_in(folder)})
        log_failure("the marker of a private log stays", platform::remove_file(marker));
}

std::atomic<bool>& plugin_films_opened() {
    static std::atomic<bool> opened = false;
    return opened;
}

std::atomic<bool>& private_film_opened() {
    static std::atomic<bool> opened = false;
    return opened;
}

// Settles what an earlier run left private, once; until that works, every call tries again.
struct EarlierRun {
    std::mutex mutex;  // held while settling, so that nobody does it twice
    bool settled = false;

    bool settle() {
        const std::scoped_lock lock(mutex);
        if (!settled) settled = mark_mpv_log_private(mpv_log_folder());
        return settled;
    }
    void forget() {
        const std::scoped_lock lock(mutex);
        settled = true;
    }
};

EarlierRun& earlier_run() {
    static auto& run = *new EarlierRun;
    return run;
}

// What settle_private_mpv_log() does. False when that failed.
bool settle_earlier_private_mark() { return earlier_run().settle(); }

std::atomic<PrivacyRule>& the_privacy_rule() {
    static std::atomic<PrivacyRule> rule(+[](std::string_view, platform::Links) { return false; });
    return rule;
}

// As mpv names them, and with the current folder where it does not. Some are private for a while only, and
// yet the log shall not tell of them.
platform::Locked<std::set<std::string>>& hidden_names() {
    static auto& names = *new platform::Locked<std::set<std::string>>;
    return names;
}

bool is_or_was_private(std::string_view source, platform::Links links) {
    return privacy_rule()(source, links) || hidden_names().with([&](const auto& names) {
        return std::ranges::any_of(names, [&](const auto& name) { return source.starts_with(name); });
    });
}

// The names with line breaks among those that mpv was to open.
platform::Locked<std::set<std::string>>& names_with_lines() {
    static auto& names = *new platform::Locked<std::set<std::string>>;
    return names;
}

// Nothing without a file.
Result<std::optional<std::uint64_t>> mask_log(const fs::path& path, const Find& find) {
    const auto log = platform::File::open(path, platform::OpenFor::writing);
    if (!log && log.error().kind() == ErrorKind::not_found) return std::nullopt;
    if (!log) return fail(log.error());
    return mask_file(*log, find);
}

}  // namespace

fs::path mpv_log_folder() { return numbered_folder(own_number()); }

void claim_mpv_log_folder() {
    std::optional<int> own;
    for (int number = 1; !own || platform::path_exists(numbered_folder(number)); ++number) {
        const fs::path folder = numbered_folder(number);
        static_cast<void>(platform::create_folders(folder));  // the lock fails then
        auto lock = platform::FileLock::try_exclusive(folder / "mpv.lock");
        if (!lock && lock.error().kind() == ErrorKind::busy) continue;
        if (own) {
            // Nobody may log here for a long time, and so nobody would mask the films that the viewer makes
            // private meanwhile.
            discard_log(folder);
            log_failure("mpv's log before the last stays", platform::remove_file(folder / "mpv.prev.log"));
        } else {
            own = number;
            if (lock) {
                // Never freed: only the end of the process may release it.
                static auto& held = *new std::optional<platform::FileLock>;
                held = *std::move(lock);
            } else {
                platform::log_warn("logs", "other players may write into mpv's log: {}",
                                   lock.error().message());
            }
        }
        if (platform::path_exists(film_marker_in(folder))) discard_log(folder);
    }
    own_number() = *own;
}

void rotate_mpv_log() {
    static std::once_flag once;
    std::call_once(once, [] {
        const fs::path folder = mpv_log_folder();
        if (settle_earlier_private_mark()) {
            log_failure("mpv's last log is not kept",
                        platform::rename_path(log_in(folder), folder / "mpv.prev.log"));
        } else {
            log_failure("mpv's last log stays", platform::remove_file(log_in(folder)));
        }
        earlier_run().forget();
        // The film may go on in the new log.
        if (private_film_opened()) write_marker(film_marker_in(folder), "");
    });
}

Result<> begin_private_log() {
    plugin_films_opened() = true;
    settle_earlier_private_mark();
    const fs::path folder = mpv_log_folder();
    static_cast<void>(platform::create_folders(folder));  // making the mark reports what matters
    const auto log = platform::file_info(log_in(folder));
    // Exclusively, so that a second film cannot move the mark forward.
    const Result<> marked = platform::create_file(marker_in(folder), std::to_string(log ? log->size : 0));
    if (!marked && marked.error().kind() == ErrorKind::already_exists) return {};
    return with_context(marked, "cannot mark mpv's log as private");
}

void settle_private_mpv_log() { settle_earlier_private_mark(); }

void set_privacy_rule(PrivacyRule is_private) { the_privacy_rule() = is_private; }
PrivacyRule privacy_rule() { return the_privacy_rule(); }

void note_name(const std::string& source) {
    if (source.contains('\n')) names_with_lines().with([&](auto& names) { names.insert(source); });
}

void hide_in_mpv_logs_if_private(const std::string& source) {
    note_name(source);
    if (source.empty() || !privacy_rule()(source, platform::Links::follow)) return;
    hide_in_mpv_logs(source);
    note_private_film();
}

void hide_in_mpv_logs(const std::string& source) {
    hidden_names().with([&](auto& names) { names.insert({source, platform::absolute_path(source)}); });
}

void note_private_film() {
    private_film_opened() = true;
    write_marker(film_marker_in(mpv_log_folder()), "");
}

void note_mpv_log(const std::optional<std::string>& file) {
    std::optional<fs::path> path;
    if (file && !file->empty()) path = platform::absolute_path(*file);
    current_mpv_log_file().set(std::move(path));
    if (plugin_films_opened() || is_log_private(mpv_log_folder()))
        write_marker(marker_in(mpv_log_folder()), "0");
}

platform::Locked<std::optional<fs::path>>& current_mpv_log_file() {
    static auto& file = *new platform::Locked<std::optional<fs::path>>;
    return file;
}

bool is_log_private(const fs::path& folder) { return platform::path_exists(marker_in(folder)); }

bool mark_mpv_log_private(const fs::path& folder) {
    if (is_log_private(folder) && !(blank_mpv_log(folder) && platform::remove_file(marker_in(folder)))) {
        return false;
    }
    if (!private_film_finder()) {
        discard_log(folder);
        return true;
    }
    if (!hide_private_films(log_in(folder))) return false;
    const auto removed = platform::remove_file(film_marker_in(folder));
    return removed || removed.error().kind() == ErrorKind::not_found;
}

void seal_mpv_log() {
    const fs::path folder = mpv_log_folder();
    // A core may have been given its log, or another one, after it started.
    if (current_mpv_log_file().get() != log_in(folder) && !private_film_opened()) return;
    if (cut_off_writer(log_in(folder)) && mark_mpv_log_private(folder)) return;
    log_failure("mpv's log stays unmasked", platform::remove_file(log_in(folder)));
}

Result<std::optional<std::uint64_t>> blank_mpv_log(const fs::path& folder,
                                                   std::span<const std::string> terms) {
    // A marker that cannot be understood makes everything private.
    RequestFinder requests(
        parse_number<std::uint64_t>(platform::read_file(marker_in(folder)).value_or("")).value_or(0));
    return mask_log(log_in(folder), [&](std::string_view lines, std::vector<ByteRange>& found) {
        find_terms(lines, terms, found);
        requests.find(lines, found);
    });
}

Result<PrivateFilmFinder> private_film_finder() {
    const auto is_private = [](std::string_view name) {
        return is_or_was_private(name, platform::Links::follow);
    };
    for (const std::string& name : names_with_lines().get()) {
        if (is_private(name) && !is_private(std::string_view(name).substr(0, name.find('\n'))))
            return fail("a private film's name has several lines");
    }
    return PrivateFilmFinder(is_or_was_private);
}

Result<> hide_private_films(const fs::path& log, std::span<const std::string> names) {
    QV_TRY(PrivateFilmFinder films, private_film_finder());
    QV_TRY(mask_log(log, [&](std::string_view lines, std::vector<ByteRange>& found) {
        films.find(lines, found);
        find_terms(lines, names, found);
    }));
    return {};
}

void hide_private_films_in(std::string& lines) {
    std::vector<ByteRange> found;
    if (auto films = private_film_finder()) {
        films->find(lines, found);
    } else {
        found.push_back({0, lines.size()});
    }
    mask(lines, found);
}

void hide_private_films_in_kept_logs(std::span<const std::string> names) {
    // mpv's last log may still have the name of this run's.
    if (current_mpv_log_file().get() != log_in(mpv_log_folder())) rotate_mpv_log();
    const auto [own, last_own] = player_logs();
    for (const fs::path& log : {mpv_log_folder() / "mpv.prev.log", last_own})
        log_failure("a log of the last run stays", platform::remove_file(log));
    if (!hide_private_films(own, names)) log_failure("a log stays unmasked", platform::remove_file(own));
}

bool is_own_mpv_log(const fs::path& file) {
    const fs::path folder = mpv_log_folder();
    return file == log_in(folder) || file == folder / "mpv.prev.log";
}

}  // namespace qv::home
