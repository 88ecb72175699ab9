#include "src/home/logs/mpv_log.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string_view>
#include <vector>

#include "base/numbers.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "src/home/folders.h"

namespace qv::home {

namespace {

namespace fs = std::filesystem;

fs::path log_in(const fs::path& folder) { return folder / "mpv.log"; }
fs::path marker_in(const fs::path& folder) { return folder / "mpv.private-from"; }
fs::path film_marker_in(const fs::path& folder) { return folder / "mpv.private-film"; }

void write_marker(std::uint64_t offset) {
    static_cast<void>(
        platform::replace_file(marker_in(mpv_log_folder()), std::to_string(offset), {.durable = false}));
}

std::atomic<bool>& plugin_films_opened() {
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

std::atomic<PrivacyRule>& the_privacy_rule() {
    static std::atomic<PrivacyRule> rule(+[](std::string_view) { return false; });
    return rule;
}

// Nothing without a file.
Result<std::optional<std::uint64_t>> mask_log(const fs::path& path, const Find& find) {
    const auto log = platform::File::open(path, platform::OpenFor::writing);
    if (!log && log.error().kind() == ErrorKind::not_found) return std::nullopt;
    if (!log) return fail(log.error());
    return mask_file(*log, find);
}

}  // namespace

fs::path mpv_log_folder() { return resolve_cache_dir() / "logs"; }

void rotate_mpv_log() {
    static std::once_flag once;
    std::call_once(once, [] {
        const fs::path folder = mpv_log_folder();
        // Which films were private then is not known any more.
        const bool left_a_film = platform::path_exists(film_marker_in(folder));
        if (earlier_run().settle() && !left_a_film) {
            static_cast<void>(platform::rename_path(log_in(folder), folder / "mpv.prev.log"));
        } else {
            static_cast<void>(platform::remove_file(log_in(folder)));
            static_cast<void>(platform::remove_file(film_marker_in(folder)));
        }
        earlier_run().forget();
    });
}

void begin_private_log() {
    plugin_films_opened() = true;
    earlier_run().settle();
    const fs::path folder = mpv_log_folder();
    static_cast<void>(platform::create_folders(folder));
    if (platform::path_exists(marker_in(folder))) return;
    const auto log = platform::file_info(log_in(folder));
    write_marker(log ? log->size : 0);
}

void set_privacy_rule(PrivacyRule is_private) { the_privacy_rule() = is_private; }
PrivacyRule privacy_rule() { return the_privacy_rule(); }

void note_film(const std::string& source) {
    if (!privacy_rule()(source)) return;
    static_cast<void>(platform::replace_file(film_marker_in(mpv_log_folder()), "", {.durable = false}));
}

void note_mpv_log(const std::optional<std::string>& file) {
    std::optional<fs::path> path;
    if (file && !file->empty()) {
        std::error_code unknown;  // the path stays as it is then
        path = fs::absolute(*file, unknown);
        if (unknown) path = *file;
    }
    current_mpv_log_file().set(std::move(path));
    if (plugin_films_opened() || is_log_private(mpv_log_folder())) write_marker(0);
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
    if (!hide_private_films(log_in(folder))) return false;
    const auto removed = platform::remove_file(film_marker_in(folder));
    return removed || removed.error().kind() == ErrorKind::not_found;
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

Result<> hide_private_films(const fs::path& log) {
    PrivateFilmFinder films(privacy_rule());
    QV_TRY(mask_log(
        log, [&](std::string_view lines, std::vector<ByteRange>& found) { films.find(lines, found); }));
    return {};
}

bool is_own_mpv_log(const fs::path& file) {
    const fs::path folder = mpv_log_folder();
    return file == log_in(folder) || file == folder / "mpv.prev.log";
}

}  // namespace qv::home
