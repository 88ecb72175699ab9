#include "src/windows/mpv/cookie_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <map>
#include <utility>

#include "base/address.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/locked.h"
#include "platform/memory_file.h"

namespace qv::windows {
namespace {

constexpr std::string_view option = "cookies-file";
constexpr std::string_view scheme = "hex://";
constexpr std::size_t max_files = 64;

std::vector<std::string> editable_parts(std::string_view text, char separator) {
    const auto parts = split(text, separator);
    return {parts.begin(), parts.end()};
}

// "example.org:80" for "example.org", "[::1]:80" for "::1"; one with a port stays.
std::string with_port(const std::string& host) {
    if (const auto address = IpAddress::parse(host)) return Endpoint{*address, 80}.text();
    return host.contains(':') ? host : host + ":80";
}

// Makes two changes to a Netscape cookie file.
//
// For plain http through a proxy, FFmpeg compares a cookie's path with the whole address. So each line that
// is not secure gets a twin whose path is the beginning of such an address.
//
// After its first request, such as the one that a proxy answers with 407, FFmpeg keeps only the last line of
// each name. So a repeated name gets blanks in front, which count there and are not sent.
std::string adapt_to_ffmpeg(std::string_view cookies) {
    enum Field { host = 0, path = 2, secure = 3, name = 5, count = 7 };
    std::string text;
    std::map<std::string, std::size_t> repeats;
    const auto add_line = [&](std::vector<std::string> fields) {
        const std::size_t blanks = repeats[ascii_lower(fields[name])]++;
        fields[name].insert(0, blanks, ' ');
        text += fmt::format("{}\n", fmt::join(fields, "\t"));
    };
    for (const std::string_view line : split(cookies, '\n')) {
        auto fields = editable_parts(line, '\t');
        if (fields.size() != count) continue;
        add_line(fields);
        if (fields[secure] != "FALSE") continue;
        fields[path] = fields[path] == "/" ? "http://" : "http://" + with_port(fields[host]) + fields[path];
        add_line(fields);
    }
    return text;
}

Result<std::string> memory_file_of(std::string_view digits) {
    static auto& files = *new platform::Locked<std::deque<platform::MemoryFile>>;
    const auto bytes = parse_hex(digits);
    if (!bytes) return fail("the cookie file is not written in hex digits", ErrorKind::invalid_input);
    QV_TRY(auto file, with_context(platform::MemoryFile::create(adapt_to_ffmpeg(ByteView(*bytes).text())),
                                   "the cookie file cannot be made"));
    std::string path = file.path();
    files.with([&](auto& kept) {
        if (kept.size() == max_files) kept.pop_front();
        kept.push_back(std::move(file));
    });
    return path;
}

// In a list "a=1,cookies-file=hex://…". mpv also takes a value as "…", […] or %length%….
Result<> replace_in_options(std::string& list) {
    auto options = editable_parts(list, ',');
    for (std::string& entry : options) {
        const std::size_t begin = entry.find(scheme);
        if (begin == std::string::npos || !entry.starts_with(std::string(option) + "=")) continue;
        std::string_view digits = std::string_view(entry).substr(begin + scheme.size());
        if (digits.ends_with('"') || digits.ends_with(']')) digits.remove_suffix(1);
        QV_TRY(const std::string path, memory_file_of(digits));
        entry = fmt::format("{}={}", option, path);
    }
    list = fmt::format("{}", fmt::join(options, ","));
    return {};
}

}  // namespace

Result<std::string> with_cookie_file(std::string_view name, std::string value) {
    if (name.contains('/')) name.remove_prefix(name.rfind('/') + 1);  // "options/", "file-local-options/"
    if (name != option || !value.starts_with(scheme)) return value;
    return memory_file_of(std::string_view(value).substr(scheme.size()));
}

Result<> use_cookie_files(std::vector<std::string>& words) {
    if (words.size() == 3 && words[0] == "set") {
        QV_TRY(words[2], with_cookie_file(words[1], words[2]));
    }
    // Behind the address and the flags; newer versions of mpv have an index in between.
    if (words.size() > 3 && words[0] == "loadfile") return replace_in_options(words.back());
    return {};
}

}  // namespace qv::windows
