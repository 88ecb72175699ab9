#include "platform/log.h"

#include <chrono>
#include <cstdio>
#include <string>

#include "base/time_text.h"

namespace qv::platform {

namespace {

struct Route {
    std::string target;
    void (*write)(LogLevel level, std::string_view message);
};
std::atomic<const Route*> the_route{nullptr};

const Route* route_of(std::string_view target) {
    const Route* route = the_route.load(std::memory_order_acquire);
    return route && target.starts_with(route->target) ? route : nullptr;
}

// Standard error is unbuffered and has a lock of its own: one call writes one whole line.
void write_to_standard_error(std::string line) {
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace

bool log_enabled(LogLevel level, std::string_view target) {
    return level <= LogLevel::warn || (level <= LogLevel::debug && debug_log_enabled()) || route_of(target);
}

void detail::write_record(LogLevel level, std::string_view target, fmt::string_view format,
                          fmt::format_args values) {
    const std::string message = fmt::vformat(format, values);
    if (const Route* route = route_of(target)) {
        route->write(level, message);
        return;
    }
    write_to_standard_error(fmt::format("{} [{}] {} {}", utc_time_of_day(std::chrono::system_clock::now()),
                                        target, log_level_word(level), message));
}

void detail::write_line(fmt::string_view format, fmt::format_args values) {
    write_to_standard_error(fmt::vformat(format, values));
}

void route_log_records(std::string_view target, void (*write)(LogLevel level, std::string_view message)) {
    const auto* route = new Route{std::string(target), write};  // read by every thread until the end
    const Route* none = nullptr;
    if (!the_route.compare_exchange_strong(none, route, std::memory_order_acq_rel)) delete route;
}

std::string_view log_level_word(LogLevel level) {
    switch (level) {
        case LogLevel::error: return "ERROR";
        case LogLevel::warn: return "WARN";
        case LogLevel::info: return "INFO";
        case LogLevel::debug: return "DEBUG";
        case LogLevel::trace: return "TRACE";
    }
    return "";
}

}  // namespace qv::platform
