#include "src/home/mpv_log.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string_view>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "src/home/folders.h"

namespace qv::home {

namespace {

namespace fs = std::filesystem;

struct Stretch {
    std::size_t begin;
    std::size_t end;
};

fs::path log_in(const fs::path& folder) { return folder / "mpv.log"; }
fs::path marker_in(const fs::path& folder) { return folder / "mpv.private-from"; }

void write_marker(std::uint64_t offset) {
    static_cast<void>(platform::replace_file(marker_in(mpv_log_folder()), std::to_string(offset),
                                             {.access = platform::Access::usual, .durable = false}));
}

std::atomic<bool>& plugin_film_opened() {
    static std::atomic<bool> opened = false;
    return opened;
}

// Settles what an earlier run left private, once; until that works, every call tries again.
struct EarlierRun {
    std::mutex mutex;  // held while settling, so that nobody does it twice
    bool settled = false;

    bool settle() {
        const std::scoped_lock lock(mutex);
        if (!settled) settled = settle_private_log(mpv_log_folder());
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

std::size_t line_end(std::string_view log, std::size_t from) {
    return std::min(log.find_first_of("\r\n", from), log.size());
}

// mpv lists the headers that it sends, a line each, up to one that closes the list.
bool closes_header_list(std::string_view line) {
    while (!line.empty() && std::string_view(" \t\r\f\v").find(line.back()) != std::string_view::npos) {
        line.remove_suffix(1);
    }
    return line.ends_with("] '");
}

void find_terms(std::string_view log, std::span<const std::string> terms, std::vector<Stretch>& found) {
    for (const std::string& term : terms) {
        if (term.size() < 4) continue;
        for (std::size_t at = log.find(term); at != std::string_view::npos;
             at = log.find(term, at + term.size())) {
            found.push_back({at, at + term.size()});
        }
    }
}

// Addresses, cookies and headers in what was logged from `from` on.
void find_private(std::string_view log, std::size_t from, std::vector<Stretch>& found) {
    for (std::size_t at = from; at < log.size(); ++at) {
        const std::string_view rest = log.substr(at);
        const auto here = [&](std::string_view word) { return starts_with_ignoring_ascii_case(rest, word); };
        constexpr std::string_view headers = "AVOption headers";
        if (here("http://") || here("https://") || here("hex://") || here("http-header-fields")) {
            found.push_back({at, line_end(log, at)});
            at = found.back().end;
        } else if (here("; path=")) {
            // The cookie itself stands before its path.
            const std::size_t blank = log.substr(from, at - from).find_last_of(" \t\n\f\r");
            const std::size_t begin = blank == std::string_view::npos ? from : from + blank + 1;
            found.push_back({begin, line_end(log, at)});
            at = found.back().end;
        } else if (here(headers)) {
            found.push_back({at + headers.size(), line_end(log, at)});
            at = std::min(log.find('\n', at), log.size());
            while (at < log.size()) {
                const std::size_t begin = at + 1;
                const std::size_t end = std::min(log.find('\n', begin), log.size());
                if (closes_header_list(log.substr(begin, end - begin))) break;
                found.push_back({begin, end});
                at = end;
            }
        }
    }
}

}  // namespace

fs::path mpv_log_folder() { return resolve_cache_dir() / "logs"; }

void rotate_mpv_log() {
    static std::once_flag once;
    std::call_once(once, [] {
        const fs::path folder = mpv_log_folder();
        if (earlier_run().settle()) {
            static_cast<void>(platform::rename_path(log_in(folder), folder / "mpv.prev.log"));
        } else {
            static_cast<void>(platform::remove_file(log_in(folder)));
        }
        earlier_run().forget();
    });
}

void begin_private_log() {
    plugin_film_opened() = true;
    earlier_run().settle();
    const fs::path folder = mpv_log_folder();
    static_cast<void>(platform::create_folders(folder));
    if (platform::path_exists(marker_in(folder))) return;
    const auto log = platform::file_info(log_in(folder));
    write_marker(log ? log->size : 0);
}

void note_mpv_log(const std::optional<std::string>& file) {
    std::optional<fs::path> path;
    if (file && !file->empty()) {
        std::error_code unknown;  // the path stays as it is then
        path = fs::absolute(*file, unknown);
        if (unknown) path = *file;
    }
    current_mpv_log().set(std::move(path));
    if (plugin_film_opened() || platform::path_exists(marker_in(mpv_log_folder()))) write_marker(0);
}

platform::Locked<std::optional<fs::path>>& current_mpv_log() {
    static auto& file = *new platform::Locked<std::optional<fs::path>>;
    return file;
}

bool settle_private_log(const fs::path& folder) {
    if (!platform::path_exists(marker_in(folder))) return true;
    return read_mpv_log(folder) && platform::remove_file(marker_in(folder));
}

Result<std::optional<std::string>> read_mpv_log(const fs::path& folder, std::span<const std::string> terms) {
    // A marker that cannot be understood makes everything private.
    const std::uint64_t from =
        parse_number<std::uint64_t>(platform::read_file(marker_in(folder)).value_or("")).value_or(0);
    auto log = platform::read_file(log_in(folder));
    if (!log && log.error().kind() == ErrorKind::not_found) return std::nullopt;
    if (!log) return fail(log.error());
    QV_TRY(const auto file, platform::File::open(log_in(folder), platform::OpenFor::writing));

    std::vector<Stretch> found;
    find_terms(*log, terms, found);
    find_private(*log, std::min<std::uint64_t>(from, log->size()), found);
    for (const auto [begin, end] : found) {
        std::fill(log->begin() + static_cast<std::ptrdiff_t>(begin),
                  log->begin() + static_cast<std::ptrdiff_t>(end), '*');
        QV_TRY(file.write_at(begin, std::string_view(*log).substr(begin, end - begin)));
    }
    return *std::move(log);
}

bool is_own_mpv_log(const fs::path& file) {
    const fs::path folder = mpv_log_folder();
    return file == log_in(folder) || file == folder / "mpv.prev.log";
}

}  // namespace qv::home
