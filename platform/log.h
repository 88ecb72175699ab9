// The program's log: one line for each record, on standard error.
//
//     log_warn("net", "no answer from {} after {} ms", host, waited);
//     -> 07:05:09.042 [net] WARN no answer from example.org after 3000 ms        (the time is UTC)
//
// Errors and warnings are always written, info and debug only while verbose logging is on. A record that
// is off costs one test: it is neither formatted nor timed. Any thread may log at any time, also while the
// process ends; lines never mix, and a line that cannot be written is lost without a word.
//
// Trace records, one for each packet or block, never reach standard error: a program or test that wants them
// takes them with route_log_records. Named fields follow the message as " name=value".
//
// The target is the subject in one or two words, usually the library ("net", "host", "torrent"). Never log a
// secret or the viewer's private media.
#pragma once

#include <fmt/core.h>

#include <atomic>
#include <cstdint>
#include <string_view>
#include <utility>

namespace qv::platform {

enum class LogLevel : std::uint8_t { error, warn, info, debug, trace };

namespace detail {
inline std::atomic<bool> debug_log_enabled{false};
void write_record(LogLevel level, std::string_view target, fmt::string_view format, fmt::format_args values);
void write_line(fmt::string_view format, fmt::format_args values);
}  // namespace detail

// The verbose switch. Off at start; the interface turns it on and off. Others may read it to decide
// whether lines of their own are worth their while.
inline bool debug_log_enabled() { return detail::debug_log_enabled.load(std::memory_order_relaxed); }
inline void set_debug_log_enabled(bool on) { detail::debug_log_enabled.store(on, std::memory_order_relaxed); }

// Whether a record would be written. Ask it only before work that serves the log alone.
bool log_enabled(LogLevel level, std::string_view target);

template <class... Values>
void log_record(LogLevel level, std::string_view target, fmt::format_string<Values...> format,
                Values&&... values) {
    if (!log_enabled(level, target)) return;
    detail::write_record(level, target, format, fmt::make_format_args(values...));
}
template <class... Values>
void log_error(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    log_record(LogLevel::error, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void log_warn(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    log_record(LogLevel::warn, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void log_info(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    log_record(LogLevel::info, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void log_debug(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    log_record(LogLevel::debug, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void log_trace(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    log_record(LogLevel::trace, target, format, std::forward<Values>(values)...);
}

// Writes a line as it is, whatever the switch says: only for a wording that others rely on, such as
// "[quorvane] exit clean=true". Any other line is a record; a failure that the player gets over, a warning.
template <class... Values>
void log_line(fmt::format_string<Values...> format, Values&&... values) {
    detail::write_line(format, fmt::make_format_args(values...));
}

// Sends every record whose target begins with `target` to `write`, at every level and whatever the switch
// says, instead of standard error. Called once at start, before other threads log; later calls are ignored.
void route_log_records(std::string_view target, void (*write)(LogLevel level, std::string_view message));

// "ERROR", "WARN", "INFO", "DEBUG" or "TRACE".
std::string_view log_level_word(LogLevel level);

}  // namespace qv::platform
