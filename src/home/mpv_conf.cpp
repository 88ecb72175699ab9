#include "src/home/mpv_conf.h"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <set>
#include <string_view>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/home/folders.h"

namespace qv::home {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::string_view new_file =
    "# Quorvane — low-level mpv options.\r\n"
    "# Applied at player startup ON TOP of its defaults; mpv.conf syntax:\r\n"
    "#   option=value\r\n"
    "# lines starting with # are comments. Full list: https://mpv.io/manual/stable/#options\r\n"
    "#\r\n"
    "# You may override vo/hwdec and other options the player sets itself,\r\n"
    "# but at your own risk — some of them are critical for video embedding.\r\n"
    "#\r\n"
    "# ---- Examples ----\r\n"
    "#\r\n"
    "# HDR video always tone-mapped to SDR, also on an HDR display (the default, auto, plays it as HDR\r\n"
    "# whenever the display is in HDR):\r\n"
    "#target-colorspace-hint=no\r\n"
    "#\r\n"
    "# HDR -> SDR tone-mapping curve (default: spline):\r\n"
    "#tone-mapping=bt.2446a\r\n"
    "#\r\n"
    "# Bitstream Dolby/DTS to an AV receiver (the AVR decodes; player volume control stops working):\r\n"
    "#audio-spdif=ac3,eac3,truehd\r\n"
    "#\r\n"
    "# Software decoding instead of hardware:\r\n"
    "#hwdec=no\r\n";

// Earlier values hold "#" without a blank behind it, and no quotes.
constexpr std::string_view comment_sign = "# ";

Result<fs::path> find_file() {
    const fs::path folder = resolve_first_player_dir() / "config";
    QV_TRY(with_context(platform::create_folders(folder), "cannot create " + path_text(folder)));
    return folder / "mpv.conf";
}

Result<std::vector<std::string>> read_lines(const fs::path& file) {
    std::string text(new_file);
    if (platform::path_exists(file)) {
        QV_TRY(text, platform::read_file(file));
        if (!is_valid_utf8(text)) return fail(path_text(file) + " is not text in UTF-8");
    }
    std::vector<std::string> lines;
    for (std::string_view rest = text; !rest.empty();) lines.emplace_back(take_line(rest));
    return lines;
}

// Neither blank nor a comment nor the head of what is for every film.
bool has_words(std::string_view line) {
    take_prefix(line, byte_order_mark);
    line = trim(line);
    return !line.empty() && line.front() != '#' && line.front() != '[';
}

// In which profile each line stands; "" are those for every film.
std::vector<std::string> profiles_of(const std::vector<std::string>& lines) {
    std::vector<std::string> profiles;
    std::string profile;
    for (std::string_view line : lines) {
        take_prefix(line, byte_order_mark);
        line = trim(line);
        if (take_prefix(line, "[")) profile = trim(take_until(line, ']'));
        if (profile == "default") profile.clear();
        profiles.push_back(profile);
    }
    return profiles;
}

// What mpv reads there: "%5%a # b" says how many bytes there are, and quotes go where they enclose the whole.
std::string_view plain_value(std::string_view value) {
    if (std::string_view text = value; take_prefix(text, "%") && text.contains('%')) {
        const auto length = parse_number<std::size_t>(take_until(text, '%'));
        if (length && *length <= text.size()) return text.substr(0, *length);
    }
    value = without_trailing_comment(value, comment_sign);
    const bool is_quoted =
        value.size() > 1 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    return is_quoted ? value.substr(1, value.size() - 2) : value;
}

// With those that it names. Takes each off the list of `left_out`.
void read_profile(const std::string& profile, const std::vector<std::string>& lines,
                  const std::vector<std::string>& profiles, std::set<std::string>& left_out,
                  std::vector<std::pair<std::string, std::string>>& options) {
    left_out.erase(profile);
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const std::string& line = lines[i];
        if (profiles[i] != profile) continue;
        // Left by a crash, or by UTF-16 that was appended. With such a text mpv would not start.
        if (line.contains('\0')) {
            platform::log_warn("home", "mpv.conf: a line with zero bytes in it is left out");
            continue;
        }
        const auto option = parse_mpv_conf_line(line);
        if (!option && has_words(line))
            platform::log_warn("home", "mpv.conf: \"{}\" is left out, as it is no option", trim(line));
        // The window that mpv draws into is never the viewer's choice.
        if (!option || option->key.empty() || option->key == "wid") continue;
        const std::string value(plain_value(option->value));
        if (option->key != "profile") {
            options.emplace_back(option->key, value);
            continue;
        }
        for (const std::string_view part : split(value, ',')) {
            const std::string name(part);
            if (left_out.contains(name))
                read_profile(name, lines, profiles, left_out, options);
            else
                options.emplace_back("profile", name);  // one of mpv's own
        }
    }
}

bool is_one_line(std::string_view text) {
    return text.find_first_of(std::string_view("\r\n\0", 3)) == std::string_view::npos;
}

// Whether a line that sets it would be read as that.
bool is_option_name(const std::string& text) {
    const std::string line = text + "=";
    const auto option = parse_mpv_conf_line(line);
    return option && !option->key.empty() && option->key == text;
}

Result<> write_lines(const fs::path& file, const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    // The viewer may keep the file elsewhere and have a link here.
    fs::path target = file;
    if (platform::path_exists(file, platform::Links::keep)) {
        QV_TRY(target, platform::canonical_path(file));
    }
    return platform::replace_file(target, text);
}

}  // namespace

std::optional<MpvConfLine> parse_mpv_conf_line(std::string_view line) {
    take_prefix(line, byte_order_mark);
    line = trim(line);
    if (line.starts_with('#') || line.starts_with('[')) return std::nullopt;
    take_prefix(line, "--");
    const std::size_t sign = line.find('=');
    if (sign == std::string_view::npos) {
        std::string_view name = without_trailing_comment(line);
        const bool is_name = !name.empty() && std::ranges::all_of(name, [](char c) {
            return is_ascii_letter(c) || is_ascii_digit(c) || c == '-';
        });
        if (!is_name) return std::nullopt;
        const bool is_off = take_prefix(name, "no-");
        return MpvConfLine{name, is_off ? "no" : "yes"};
    }
    return MpvConfLine{trim(line.substr(0, sign)), trim(line.substr(sign + 1))};
}

std::string_view without_trailing_comment(std::string_view value, std::string_view sign) {
    const bool is_quoted = value.starts_with('"') || value.starts_with('\'');
    const std::size_t from = is_quoted ? value.find(value.front(), 1) : 0;
    const auto find = [&](char blank) { return value.find(blank + std::string(sign), from); };
    return trim_end(value.substr(0, std::min(find(' '), find('\t'))));
}

Result<MpvConf> read_mpv_conf() {
    QV_TRY(const fs::path file, find_file());
    if (!platform::path_exists(file, platform::Links::keep)) QV_TRY(platform::replace_file(file, new_file));
    QV_TRY(const auto lines, read_lines(file));
    const std::vector<std::string> profiles = profiles_of(lines);
    std::set<std::string> left_out(profiles.begin(), profiles.end());
    MpvConf conf{file, {}};
    read_profile("", lines, profiles, left_out, conf.options);
    for (const std::string& profile : left_out)
        platform::log_warn("home", "mpv.conf: [{}] is left out: mpv reads such profiles in mpv-home/mpv.conf",
                           profile);
    return conf;
}

Result<> set_mpv_conf_key(const std::string& key, const std::optional<std::string>& value) {
    if (!is_one_line(key) || !is_one_line(value.value_or(""))) {
        return fail("an option of mpv.conf is one line of text", ErrorKind::invalid_input);
    }
    if (value && !is_option_name(key)) {
        return fail("not the name of an option: " + key, ErrorKind::invalid_input);
    }
    QV_TRY(const fs::path file, find_file());
    // Where there are no locks, the last of two changes wins.
    const auto turn = platform::FileLock::exclusive_before(file.parent_path() / ".mpv.conf.lock", 2s);
    QV_TRY(auto lines, read_lines(file));
    std::vector<std::string*> found;
    const std::vector<std::string> profiles = profiles_of(lines);
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const auto option = parse_mpv_conf_line(lines[i]);
        if (profiles[i].empty() && option && option->key == key) found.push_back(&lines[i]);
    }
    if (!value) {
        for (std::string* line : found) line->insert(line->begin(), '#');
        return write_lines(file, lines);
    }
    if (!found.empty() && plain_value(parse_mpv_conf_line(*found.back())->value) == *value) return {};
    const bool looks_commented = without_trailing_comment(*value, comment_sign) != trim_end(*value);
    const std::string quote = !looks_commented ? "" : value->contains('"') ? "'" : "\"";
    if (looks_commented && value->contains(quote)) {
        return fail("an option of mpv.conf holds no \" # \" beside both kinds of quotes",
                    ErrorKind::invalid_input);
    }
    std::string line = key + "=" + quote + *value + quote;
    if (found.empty()) {
        const auto first_profile = std::ranges::find_if_not(profiles, &std::string::empty);
        lines.insert(lines.begin() + (first_profile - profiles.begin()), std::move(line));
    } else {
        *found.back() = std::move(line);
    }
    return write_lines(file, lines);
}

}  // namespace qv::home
