#include "src/app/command_line.h"

#include <algorithm>
#include <chrono>
#include <system_error>

#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::app {

namespace {

namespace fs = std::filesystem;

// The window must open also when the film's disk does not answer.
constexpr std::chrono::seconds disk_timeout(1);
constexpr std::chrono::milliseconds folder_timeout(100);  // for the way to it, which the system may know

// Those with the files that the arguments name.
class Disks {
public:
    bool has_file(const std::string& argument) {
        static_cast<void>(files_.find(argument));  // so that `full_path` knows the way to a silent disk
        return files_.ask(argument, [](const fs::path& file) { return platform::path_exists(file); })
            .value_or(!argument.contains("://"));
    }

    std::string full_path(const fs::path& path) {
        if (const auto real = files_.find(path)) return media::source_of_file(*real);
        fs::path way = files_.followed_so_far(path);
        // Behind many films on a silent disk no other is asked for.
        if (way == path && path.has_parent_path()) way = folder_of(path) / path.filename();
        std::error_code gone;
        const fs::path whole = fs::absolute(way, gone);
        return media::source_of_file(gone ? path : whole.lexically_normal());
    }

private:
    fs::path folder_of(const fs::path& path) {
        const fs::path folder = path.parent_path();
        const auto real = folders_.find(folder);
        return real ? *real : folders_.followed_so_far(folder);
    }

    media::RealPaths files_{disk_timeout};
    media::RealPaths folders_{folder_timeout};
};

// Desktops name files by their addresses, "file:///home/…".
Result<fs::path> path_in_address(const std::string& argument) {
    QV_TRY(const Url address, Url::parse(argument));
    return address.file_path();
}

}  // namespace

std::vector<std::string> start_sources(std::span<const std::string> arguments) {
    Disks disks;
    std::vector<std::string> sources;
    for (const std::string& argument : arguments) {
        if (argument.empty() || argument.starts_with("--") || argument == "-f") continue;
        if (starts_with_ignoring_ascii_case(argument, "quorvane2:")) continue;
        if (disks.has_file(argument)) {
            sources.push_back(disks.full_path(argument));
        } else if (const auto path = path_in_address(argument)) {
            sources.push_back(disks.full_path(*path));
        } else if (argument.contains("://") || starts_with_ignoring_ascii_case(argument, "magnet:")) {
            sources.push_back(argument);
        } else if (!argument.starts_with('-')) {
            sources.push_back(disks.full_path(argument));  // the interface says why it cannot be opened
        }
    }
    return sources;
}

bool fullscreen_requested_on_command_line(std::span<const std::string> arguments) {
    return std::ranges::any_of(arguments, [](const std::string& argument) {
        return argument == "--fullscreen" || argument == "--fs" || argument == "-f";
    });
}

}  // namespace qv::app
