#include "src/windows/mpv/crash_guard.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <span>
#include <system_error>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/interruptible.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

// What mpv takes before the command itself.
bool is_prefix(std::string_view word) {
    return is_one_of(word, "osd-auto", "no-osd", "osd-bar", "osd-msg", "osd-msg-bar", "raw",
                     "expand-properties", "repeatable", "async", "sync");
}

// Names FFmpeg's filters, but none of them: "lavfi=[]", "@label:!lavfi=graph=".
bool is_empty_graph(std::string_view filter) {
    if (filter.starts_with('@')) take_until(filter, ':');
    take_prefix(filter, "!");
    if (!take_prefix(filter, "lavfi")) return false;
    take_prefix(filter, "=");
    take_prefix(filter, "graph=");
    return is_one_of(take_until(filter, ':'), "", "\"\"", "[]", "%0%");
}

// The next value in a list of options, which may stand as "…", […] or %length%….
std::string_view take_value(std::string_view& rest) {
    std::string_view value;
    if (take_prefix(rest, "%")) {
        const auto length = parse_number<std::size_t>(take_until(rest, '%')).value_or(0);
        value = rest.substr(0, length);
        rest.remove_prefix(value.size());
    } else if (take_prefix(rest, "\"")) {
        value = take_until(rest, '"');
    } else if (rest.starts_with('[')) {
        value = rest.substr(0, rest.find(']') + 1);  // all of it without a "]", as its place is then -1
        if (value.empty()) value = rest;
        rest.remove_prefix(value.size());
    } else {
        return take_until(rest, ',');
    }
    take_until(rest, ',');
    return value;
}

bool is_demuxer(std::string_view name) {
    take_prefix(name, "+");
    return is_one_of(name, "", "disc", "edl", "cue", "rawaudio", "rawvideo", "mkv", "libarchive", "lavf",
                     "mf", "playlist", "null");
}

// The option's name may have a list's operation behind it: "vf-add".
std::string_view reason_in_option(std::string_view option, std::string_view value) {
    if (option.contains('/'))
        option.remove_prefix(option.rfind('/') + 1);  // "options/", "file-local-options/"
    if (option == "vo") return "the player shows the picture itself";
    if (is_one_of(option, "demuxer", "audio-demuxer", "sub-demuxer") && !is_demuxer(value))
        return "mpv has no such demuxer";
    if (option == "stream-dump" && !value.empty()) return "the film would not be played";
    const bool is_filter = is_one_of(take_until(option, '-'), "vf", "af");
    return is_filter && std::ranges::any_of(split(value, ','), is_empty_graph) ? "a filter needs a graph"
                                                                               : "";
}

// mpv maps the file without a look at its size.
std::string_view reason_in_overlay(std::span<const std::string> arguments) {
    enum { id, x, y, file, offset, format, width, height, stride, count };
    if (arguments.size() < count) return "";
    std::string path = arguments[file];
    // Not at an address in the player's memory.
    if (path.starts_with('&') || arguments[offset].starts_with('-')) return "the picture must be in a file";
    if (path.starts_with('@')) path.replace(0, 1, "/proc/self/fd/");
    const auto size = platform::run_with_timeout("overlay-size", 2s, [path] {
        std::error_code error;
        return std::filesystem::file_size(path, error);  // the largest number if there is none: mpv tells why
    });
    const auto number = [&](int place) {
        return std::uintmax_t{parse_number<std::uint32_t>(arguments[place]).value_or(0)};
    };
    constexpr int pixel_bytes = 4;
    const std::uintmax_t rows = std::max<std::uintmax_t>(number(height), 1) - 1;
    const std::uintmax_t end = number(offset) + rows * number(stride) + number(width) * pixel_bytes;
    return size && end > *size ? "its file is shorter than the picture" : "";
}

}  // namespace

std::string_view crash_reason(const std::vector<std::string>& words,
                              const std::function<std::string(const char* property)>& ask) {
    const auto command = std::ranges::find_if_not(words, is_prefix);
    if (command == words.end()) return "";
    std::string name = *command;
    std::ranges::replace(name, '_', '-');  // mpv takes both
    const std::span arguments(command + 1, words.end());

    if (is_one_of(name, "drop-buffers", "rescan-external-files")) {
        const std::string aborts = ask("playback-abort");
        // A film that is being opened has no name yet.
        return aborts == "yes" || (!aborts.empty() && ask("path").empty()) ? "no film is open yet" : "";
    }
    if (is_one_of(name, "sub-remove", "sub-reload"))
        return ask("lavfi-complex").empty() ? "" : "no subtitle can go while \"lavfi-complex\" is set";
    if (name == "keyup") return arguments.empty() ? "it needs a key, or an empty text for all" : "";
    if (name == "overlay-add") return reason_in_overlay(arguments);

    const auto reason_in = [](std::string_view option,
                              std::span<const std::string> values) -> std::string_view {
        for (const std::string& value : values) {
            const std::string_view reason = reason_in_option(option, value);
            if (!reason.empty()) return reason;
        }
        return "";
    };
    const auto removes = [](const std::string& word) { return is_one_of(word, "remove", "del", "clr"); };
    if (std::ranges::any_of(arguments.first(std::min<std::size_t>(arguments.size(), 2)), removes)) return "";
    if (is_one_of(name, "vf", "af")) return reason_in(name, arguments);
    if (is_one_of(name, "set", "add", "multiply", "cycle", "cycle-values", "change-list"))
        return arguments.empty() ? "" : reason_in(arguments[0], arguments.subspan(1));
    if (!is_one_of(name, "loadfile", "loadlist")) return "";
    // Behind the address and the flags: "sid=2,vf=hflip".
    for (std::string_view options : arguments.subspan(std::min<std::size_t>(arguments.size(), 2))) {
        while (!options.empty()) {
            const std::string_view option = take_until(options, '=');
            const std::string_view reason = reason_in_option(option, take_value(options));
            if (!reason.empty()) return reason;
        }
    }
    return "";
}

}  // namespace qv::windows
