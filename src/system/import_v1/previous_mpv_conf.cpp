#include "src/system/import_v1/previous_mpv_conf.h"

#include <algorithm>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/open_file.h"
#include "src/home/mpv_conf.h"

namespace qv::system {
namespace {

constexpr std::size_t max_bytes = 256 * 1024;
constexpr int max_lines = 512;

constexpr std::string_view list_edit_suffixes[] = {"-append", "-add",    "-pre",   "-set",
                                                   "-clr",    "-remove", "-toggle"};

bool is_never_imported(std::string_view name) {
    const bool chooses_output =
        is_one_of(name, "vo", "ao", "vf", "af", "lavfi-complex", "wid", "gpu-api", "gpu-context");
    const bool loads_more =
        is_one_of(name, "script", "scripts", "script-opts", "load-scripts", "ytdl", "ytdl-raw-options",
                  "config", "config-dir", "include", "use-filedir-conf", "input-conf");
    const bool takes_commands = is_one_of(name, "input-commands", "input-ipc-server", "input-ipc-client");
    const bool writes_files = is_one_of(name, "o", "log-file", "dump-stats", "stream-dump", "stream-record",
                                        "record-file", "ao-pcm-file", "vo-image-outdir", "watch-later-dir",
                                        "watch-later-directory", "save-watch-history", "watch-history-path");
    return chooses_output || loads_more || takes_commands || writes_files;
}

bool is_plain_option_name(std::string_view name) {
    const auto is_letter_or_digit = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); };
    return !name.empty() && is_letter_or_digit(name.front()) &&
           std::ranges::all_of(name, [&](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; });
}

bool may_be_imported(std::string_view name, std::span<const std::string> excluded) {
    return is_plain_option_name(name) && mpv_option_base_name(name) == name && !is_never_imported(name) &&
           std::ranges::find(excluded, name, mpv_option_base_name) == excluded.end();
}

}  // namespace

Result<std::string> read_previous_mpv_conf(const std::filesystem::path& config_dir) {
    QV_TRY(const auto file, platform::File::open(config_dir / "mpv.conf", platform::OpenFor::reading));
    Bytes buffer(max_bytes + 1);
    QV_TRY(const std::size_t size, file.read_at(0, buffer));
    std::string_view text = ByteView(buffer).text().substr(0, std::min(size, max_bytes));
    if (size > max_bytes) text = text.substr(0, text.rfind('\n') + 1);
    return lossy_utf8(text);
}

std::vector<MpvOption> filter_previous_mpv_conf(std::string_view text,
                                                std::span<const std::string> excluded) {
    std::vector<MpvOption> options;
    for (int count = 0; count < max_lines && !text.empty(); ++count) {
        const std::string_view line = take_until(text, '\n');
        if (!line.contains('=')) continue;  // the previous version took no such line
        const auto option = home::parse_mpv_conf_line(line);
        if (!option || !may_be_imported(option->key, excluded)) continue;
        std::erase_if(options, [&](const MpvOption& earlier) { return earlier.first == option->key; });
        options.emplace_back(option->key, option->value);
    }
    return options;
}

std::string_view mpv_option_base_name(std::string_view name) {
    for (const std::string_view suffix : list_edit_suffixes) {
        if (name.ends_with(suffix)) return name.substr(0, name.size() - suffix.size());
    }
    return name;
}

std::vector<std::string> player_mpv_conf_option_names() {
    std::vector<std::string> names;
    if (const auto conf = home::read_mpv_conf()) {
        for (const auto& [name, value] : conf->options) names.push_back(name);
    }
    return names;
}

}  // namespace qv::system
