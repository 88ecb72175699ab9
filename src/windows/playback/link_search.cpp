#include "src/windows/playback/link_search.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <span>
#include <string_view>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/threads.h"
#include "src/home/folders.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Words = std::vector<std::string>;

// Then the process ids of the shell and of the player, and yt-dlp with its arguments.
constexpr std::string_view search_argument = "--search-link";
constexpr std::string_view link_variable = "QV_LINK";
constexpr auto tidy_up_timeout = 2s;

// --- In the player --------------------------------------------------------------------------------

constexpr std::string_view path_option = "ytdl_hook-ytdl_path";

std::string next_source(const Mpv& mpv) {
    const std::string entry = fmt::format("playlist/{}/filename", mpv.integer("playlist-current-pos"));
    return mpv.text(entry.c_str()).value_or("");
}

// One or more names or paths with ":" between them; empty when nobody has chosen any.
std::string chosen_ytdlp(const Mpv& mpv) {
    mpv_node options{};
    if (mpv.lib().mpv_get_property(mpv.handle(), "script-opts", MPV_FORMAT_NODE, &options) < 0) return "";
    std::string chosen;
    if (options.format == MPV_FORMAT_NODE_MAP) {
        const mpv_node_list& list = *options.u.list;
        for (int i = 0; i < list.num; ++i) {
            if (list.keys[i] == path_option) chosen = list.values[i].u.string;
        }
    }
    mpv.lib().mpv_free_node_contents(&options);
    return chosen;
}

// What mpv would run: it looks in its configuration folder first, if it has one.
std::optional<fs::path> find_ytdlp(const Mpv& mpv, std::string_view chosen) {
    for (const std::string_view name : split(chosen, ':')) {
        if (auto own = platform::find_program(mpv.expand_path(fmt::format("~~/{}", name)).value_or("")))
            return own;
        if (auto program = platform::find_program(name)) return program;
    }
    return std::nullopt;
}

std::string shell_word(std::string_view text) {
    std::string word = "'";
    for (const char c : text) word += c == '\'' ? R"('\'')" : std::string(1, c);
    return word + "'";
}

// Every user of this machine can read a command line, but not the environment. So the script starts itself
// once more, without the link, which comes last.
//
// mpv reads the output when the search succeeds, and else the errors. So one of them is enough.
constexpr std::string_view script_text = R"(#!/bin/sh
if [ -z "${{QV_LINK+set}}" ]; then
    words=$#
    for QV_LINK; do
        shift
        words=$((words - 1))
        [ $words = 0 ] || set -- "$@" "$QV_LINK"
    done
    export QV_LINK="$QV_LINK"
    exec "$0" "$@"
fi
answer=$(exec {} {} $$ $PPID {} "$@" </dev/null 2>/dev/null)
code=$?
[ $code = 0 ] || exec >&2
printf %s "$answer"
exit $code
)";

// For each link: somebody may have deleted it.
Result<> provide_script(const fs::path& script, const fs::path& ytdlp) {
    QV_TRY(const fs::path player, platform::program_path());
    const std::string text =
        fmt::format(script_text, shell_word(player.native()), search_argument, shell_word(ytdlp.native()));
    if (platform::read_file(script) == text && platform::find_program(script)) return {};
    QV_TRY(platform::create_folders(script.parent_path()));
    QV_TRY(platform::replace_file(script, ByteView(text),
                                  {.access = platform::Access::program, .durable = false}));
    if (!platform::find_program(script))
        return fail("no program can start in " + path_text(script.parent_path()));
    return {};
}

// --- In the process that the script starts --------------------------------------------------------

// In a list of links, yt-dlp takes some for comments, and others for two.
bool fits_into_list(std::string_view link) {
    link = trim(link);
    if (link.empty() || std::string_view("#;]").contains(link.front())) return false;
    for (char32_t last = 0; !link.empty();) {
        const char32_t next = take_character(link);
        if (next == U'\n' || next == U'\r' || (next == U'#' && is_white_space(last))) return false;
        last = next;
    }
    return true;
}

// The viewer's own may look at the link, or start yt-dlp without passing its input on.
bool is_shell_script(const fs::path& program) {
    std::array<std::uint8_t, 64> head{};
    const auto file = platform::File::open(program, platform::OpenFor::reading);
    const std::size_t count = file ? file->read_at(0, head).value_or(0) : 0;
    std::string_view text(reinterpret_cast<const char*>(head.data()), count);
    if (!take_prefix(text, "#!")) return false;
    std::string_view interpreter = take_until(text, '\n');
    for (std::string_view word = take_word(interpreter); !word.empty(); word = take_word(interpreter))
        if (word.ends_with("sh")) return true;
    return false;
}

Result<int> run_ytdlp(const std::string& ytdlp, Words arguments, std::span<const std::string> needed_by) {
    // An older player that still runs gives it as the last argument.
    const auto link = platform::environment_bytes(link_variable);
    platform::remove_environment(link_variable);
    // After some failures mpv asks for the version: then no link follows "--".
    const auto end_of_options = std::ranges::find(arguments, "--");
    const bool is_listed =
        link && end_of_options != arguments.end() && fits_into_list(*link) && !is_shell_script(ytdlp);
    if (is_listed) {
        arguments.insert(end_of_options, {"--batch-file", "/dev/stdin"});
    } else if (link) {
        arguments.push_back(*link);
    }
    QV_TRY(auto started, platform::start_program({.program = ytdlp,
                                                  .arguments = std::move(arguments),
                                                  .input = platform::Stream::pipe,
                                                  .output = platform::Stream::pipe,
                                                  .errors = platform::Stream::pipe}));
    // One that does not read it says why.
    if (is_listed) static_cast<void>(started.input.write(*link + '\n'));
    started.input = {};
    // Only once: a second SIGTERM would end yt-dlp before it has deleted what it has unpacked.
    const auto end = [process = started.process] {
        static std::once_flag asked;
        std::call_once(asked, [&] {
            process.ask_to_end();
            if (!process.wait_before(tidy_up_timeout)) process.kill();
        });
    };
    // A terminal asks the player and this process at once.
    QV_TRY(platform::on_end_request([end](std::string_view) { end(); }));
    for (const std::string& id : needed_by) {
        QV_TRY(platform::start_detached_thread("search-watch", [end, id = parse_number<std::uint32_t>(id)] {
            if (id && platform::wait_for_process(*id, platform::Deadline::never())) end();
        }));
    }
    QV_TRY(const auto done, platform::finish_program(std::move(started)));
    const std::string& answer = done.exit_code == 0 ? done.output : done.errors;
    std::fwrite(answer.data(), 1, answer.size(), stdout);
    return done.exit_code;
}

}  // namespace

void prepare_link_search(const Mpv& mpv) {
    if (!next_source(mpv).contains("://") || !mpv.flag("ytdl")) return;
    const fs::path script = home::resolve_data_dir() / "bin" / "yt-dlp-for-mpv";
    if (script.native().contains(':')) return;  // mpv would take it for two paths
    // The script comes first, and what was chosen stays behind it, for the next link.
    const std::string first = script.native() + ':';
    std::string chosen = chosen_ytdlp(mpv);
    if (chosen.starts_with(first)) chosen.erase(0, first.size());
    if (chosen.empty()) chosen = "yt-dlp";
    const auto ytdlp = find_ytdlp(mpv, chosen);
    if (!ytdlp) return;  // as mpv will say
    const Result<> provided = provide_script(script, *ytdlp);
    if (!provided) {  // then mpv starts yt-dlp itself
        platform::log_warn("mpv", "a link that is left may hold up the next film: {}",
                           provided.error().message());
    }
    const std::string option = fmt::format("{}={}{}", path_option, provided ? first : "", chosen);
    const int code = mpv.command({"change-list", "script-opts", "append", option.c_str()});
    if (code < 0) platform::log_warn("mpv", "script-opts: {}", mpv.lib().error_text(code));
}

std::optional<int> run_link_search(const Words& arguments) {
    if (arguments.size() < 4 || arguments[0] != search_argument) return std::nullopt;
    const auto code =
        run_ytdlp(arguments[3], {arguments.begin() + 4, arguments.end()}, std::span(arguments).subspan(1, 2));
    if (code) return *code;
    fmt::print("yt-dlp does not start: {}\n", code.error().message());
    return 127;
}

}  // namespace qv::windows
