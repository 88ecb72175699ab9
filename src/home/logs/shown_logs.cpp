#include "src/home/logs/shown_logs.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/logs/mpv_log.h"

namespace qv::home {

namespace {

namespace fs = std::filesystem;

std::uint64_t max_shown() { return platform::debug_log_enabled() ? 1024 * 1024 : 256 * 1024; }

// Masks what the end of a log reveals of private films, which may have begun long before, and of links.
Result<> hide_films(const platform::File& log, LogTail& tail) {
    QV_TRY(PrivateFilmFinder films, private_film_finder());
    std::vector<ByteRange> found;
    QV_TRY(read_lines(log, tail.begin, [&](std::uint64_t, std::span<char> lines) -> Result<> {
        films.find({lines.data(), lines.size()}, found);
        found.clear();
        return {};
    }));
    films.find(tail.text, found);
    // In the log itself they stay: a film that the viewer hides later is found there by its whole link.
    find_link_secrets(tail.text, found);
    mask(tail.text, found);
    return {};
}

// Of a log that is still being written to, only the first `total` bytes may be fit to be seen.
std::optional<LogTail> tail_of(const fs::path& file, std::optional<std::uint64_t> total = std::nullopt) {
    const auto log = platform::File::open(file, platform::OpenFor::reading);
    if (!log) return std::nullopt;
    if (!total) {
        const auto info = log->info();
        if (!info) return std::nullopt;
        total = info->size;
    }
    auto tail = read_file_tail(*log, *total, max_shown());
    if (!tail || !hide_films(*log, *tail)) return std::nullopt;
    return tail;
}

std::optional<ShownMpvLog> show(const fs::path& file) {
    const bool own = is_own_mpv_log(file);
    std::optional<std::uint64_t> masked;
    if (is_log_private(mpv_log_folder())) {
        if (!own) return ShownMpvLog{.withheld = true};
        if (file.filename() == "mpv.log") {
            masked = blank_mpv_log(mpv_log_folder()).value_or(std::nullopt);
            if (!masked) return std::nullopt;
        }
    }
    auto tail = tail_of(file, masked);
    if (!tail) return std::nullopt;
    return ShownMpvLog{.own = own, .tail = *std::move(tail)};
}

}  // namespace

std::optional<ShownMpvLog> show_mpv_log() {
    return current_mpv_log_file().with([](const std::optional<fs::path>& file) -> std::optional<ShownMpvLog> {
        return file ? show(*file) : std::nullopt;
    });
}

Result<LogTail> show_player_log() {
    const auto& file = log_file_path();
    if (!file) return fail("this process writes no log", ErrorKind::not_found);
    auto tail = tail_of(*file);
    if (!tail) return fail("the log cannot be read");
    return *std::move(tail);
}

std::optional<fs::path> log_to_open() {
    fs::path log = mpv_log_folder() / "mpv.log";
    if (const auto& own = log_file_path()) {
        log = *own;
    } else if (const auto current = current_mpv_log_file().get(); current && is_own_mpv_log(*current)) {
        log = *current;
    }
    if (!platform::path_exists(log)) return std::nullopt;
    const bool presentable = !is_log_private(log.parent_path()) || blank_mpv_log(log.parent_path());
    if (!presentable || !hide_private_films(log)) return std::nullopt;
    return log;
}

}  // namespace qv::home
