#include "src/app/command_line.h"

#include <algorithm>
#include <chrono>
#include <system_error>

#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::app {

namespace {

namespace fs = std::filesystem;

// The window must open also when the film's disk does not answer.
constexpr std::chrono::seconds disk_timeout(1);

Result<fs::path> full_path(media::RealPaths& disk, const fs::path& path) {
    if (disk.check(path, [](const fs::path& file) { return platform::path_exists(file); }))
        return platform::canonical_path(path);
    if (path.native().contains("://")) return fail("a link", ErrorKind::not_found);
    std::error_code error;
    const fs::path absolute = fs::absolute(path, error);
    return error ? path : absolute.lexically_normal();
}

// Desktops name files by their addresses, "file:///home/…".
Result<fs::path> find_file(media::RealPaths& disk, const std::string& argument) {
    if (auto file = full_path(disk, argument)) return file;
    QV_TRY(const Url address, Url::parse(argument));
    QV_TRY(const auto path, address.file_path());
    return full_path(disk, path);
}

}  // namespace

std::vector<std::string> start_sources(std::span<const std::string> arguments) {
    media::RealPaths disk(disk_timeout);
    std::vector<std::string> sources;
    for (const std::string& argument : arguments) {
        if (argument.starts_with("--") || argument == "-f") continue;
        if (starts_with_ignoring_ascii_case(argument, "quorvane2:")) continue;
        if (auto file = find_file(disk, argument)) {
            sources.push_back(media::source_of_file(*file));
        } else if (argument.contains("://") || starts_with_ignoring_ascii_case(argument, "magnet:")) {
            sources.push_back(argument);
        } else {
            // Without its name, which may be that of a private film.
            platform::log_line("[quorvane] argument {} is left out: there is no such file",
                               &argument - arguments.data() + 1);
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
