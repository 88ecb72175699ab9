#include "src/app/command_line.h"

#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"
#include "src/media/media_source.h"

namespace qv::app {

namespace {

// Desktops name files by their addresses, "file:///home/…".
Result<std::filesystem::path> find_file(const std::string& argument) {
    if (auto file = platform::canonical_path(argument)) return file;
    QV_TRY(const Url address, Url::parse(argument));
    QV_TRY(const auto path, address.file_path());
    return platform::canonical_path(path);
}

}  // namespace

std::vector<std::string> start_sources(std::span<const std::string> arguments) {
    std::vector<std::string> sources;
    for (const std::string& argument : arguments) {
        if (argument.starts_with("--") || argument == "-f") continue;
        if (starts_with_ignoring_ascii_case(argument, "quorvane2:")) continue;
        if (auto file = find_file(argument)) {
            sources.push_back(media::source_of_file(*file));
        } else if (argument.contains("://") || starts_with_ignoring_ascii_case(argument, "magnet:")) {
            sources.push_back(argument);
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
