#include "src/home/logs/log_masking.h"

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "base/json.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::home {

namespace {

std::size_t line_end(std::string_view log, std::size_t from) {
    return std::min(log.find_first_of("\r\n", from), log.size());
}

// The whole lines at the beginning of what was read; all of it at the end of the log.
std::string_view whole_lines(std::string_view text, bool is_end) {
    return is_end ? text : text.substr(0, text.rfind('\n') + 1);
}

// mpv lists the headers that it sends, a line each, up to one that closes the list.
bool closes_header_list(std::string_view line) {
    while (!line.empty() && std::string_view(" \t\r\f\v").find(line.back()) != std::string_view::npos) {
        line.remove_suffix(1);
    }
    return line.ends_with("] '");
}

// Where the message of a line begins, behind mpv's "[   1.025][v][file] ".
std::size_t message_begin(std::string_view line) {
    if (!line.starts_with('[')) return 0;
    const std::size_t end = line.find("] ");
    return end == std::string_view::npos ? 0 : end + 2;
}

// The path or link that the slash at `at` belongs to, when it is the first slash of one.
std::optional<std::size_t> source_begin(std::string_view line, std::size_t at) {
    if (at > 0 && line[at - 1] == ':') {
        constexpr std::string_view scheme =
            "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ+-.0123456789";
        const std::size_t before = line.substr(0, at - 1).find_last_not_of(scheme);
        return before == std::string_view::npos ? 0 : before + 1;
    }
    if (at == 0 || std::string_view(" \"'=(,").find(line[at - 1]) != std::string_view::npos) return at;
    return std::nullopt;
}

constexpr const char* parsing_list = "Parsing playlist file";

// A line of mpv's log: the prefix "[   1.025][v][file] ", if it has one, and the message.
struct LogLine {
    std::string_view prefix;
    std::string_view message;

    // A film's own tags and titles are logged too, as information: they must not pass for mpv's words.
    bool ends_playback() const {
        return (prefix.ends_with("][v][cplayer] ") || prefix == "[cplayer] ") &&
               message.starts_with("finished playback");
    }

    bool is_mpvs_own() const { return prefix.ends_with("[cplayer] ") && !prefix.contains("][i]["); }

    // What mpv says of a film, and of everything that it opens for one, before the name.
    std::string_view opening_words() const {
        if (prefix.contains("][i][") && !prefix.ends_with("[cplayer] ")) return {};
        for (std::string_view words :
             {"Opening done:", "Opening failed or was aborted:", "Opening", "Playing:", parsing_list}) {
            if (message.starts_with(words)) return words;
        }
        return {};
    }
};

// Where in a line a path or link may begin, in order. A relative path shows only by what stands before it:
// `name` is the offset behind the line's opening words, or 0.
std::vector<std::size_t> source_offsets(std::string_view line, std::size_t name) {
    std::vector<std::size_t> offsets;
    const auto each = [&](std::string_view mark, const auto& found) {
        for (std::size_t at = line.find(mark); at != std::string_view::npos; at = line.find(mark, at + 1))
            found(at);
    };
    each("/", [&](std::size_t at) {
        if (const auto begin = source_begin(line, at)) offsets.push_back(*begin);
    });
    each("=\"", [&](std::size_t at) { offsets.push_back(at + 2); });
    if (const std::size_t magnet = line.find("magnet:"); magnet != std::string_view::npos)
        offsets.push_back(magnet);
    if (name > 0 && line.substr(name).starts_with(' ')) offsets.push_back(name + 1);
    std::ranges::sort(offsets);
    offsets.erase(std::ranges::unique(offsets).begin(), offsets.end());
    return offsets;
}

// A command's argument from behind its opening quote: mpv writes it as JSON.
std::string read_argument(std::string_view text) {
    std::size_t end = 0;
    while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
    const std::string argument(text.substr(0, end));
    const auto read = parse_json('"' + argument + '"');
    return read ? read->text() : argument;
}

// Whether the name behind these words is a path from the current folder on. Elsewhere it may be any text.
bool is_relative_path(std::string_view words, std::string_view name) {
    const std::string_view first =
        name.substr(0, name.find('/'));  // "file:" for an address, "" for a whole path
    return (words.ends_with("url=\"") || words.ends_with(": ") || words.ends_with("playlist file ")) &&
           !first.empty() && !name.starts_with("magnet:") && (first == name || !first.contains(':'));
}

std::string in_current_folder(const std::string& name) {
    std::error_code gone;
    const std::filesystem::path folder = std::filesystem::current_path(gone);
    return (gone ? "." : folder) / name;
}

// Where a line begins to name a private film; its length when it does not.
std::size_t find_private_source(std::string_view line, std::size_t opened, const auto& is_private) {
    // Nobody knows where a path ends, and it may contain what looks like the beginning of another. Each is
    // read across a few of those and no further, so that the work stays linear in the length of the line.
    constexpr std::size_t max_spanned = 4;
    const std::vector<std::size_t> offsets = source_offsets(line, opened);
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        const std::size_t begin = offsets[i];
        const std::size_t end = i + max_spanned < offsets.size() ? offsets[i + max_spanned] : line.size();
        std::string_view source = line.substr(begin, end - begin);
        const char quote = begin == 0 ? ' ' : line[begin - 1];
        if (quote == '\'') source = source.substr(0, source.find(quote));
        std::string name = quote == '"' ? read_argument(source) : std::string(source);
        if (is_relative_path(line.substr(0, begin), name)) name = in_current_folder(name);
        if (is_private(name)) return begin;
        const std::size_t words = name.find(": ");  // of what happened to the film
        if (words != name.npos && is_private(name.substr(0, words))) return begin;
    }
    return line.size();
}

// Of paid television, a channel's address without its scheme is "host/NAME/PASSWORD/1234.ts". Else empty.
ByteRange login_in_path(std::string_view address) {
    const std::vector<std::string_view> parts = split(address, '/');
    const std::string_view channel = parts.back().substr(0, parts.back().find('.'));
    const bool has_folders = !parts.front().empty() && parts.size() > 3;
    if (!has_folders || channel.empty() || !std::ranges::all_of(channel, is_ascii_digit)) return {};
    return {parts.front().size() + 1, address.size() - parts.back().size() - 1};
}

}  // namespace

void mask(std::span<char> text, std::span<const ByteRange> ranges) {
    for (const auto [begin, end] : ranges) std::ranges::fill(text.subspan(begin, end - begin), '*');
}

Result<> read_lines(const platform::File& log, std::uint64_t length,
                    const std::function<Result<>(std::uint64_t offset, std::span<char> lines)>& look) {
    std::vector<char> buffer(1024 * 1024);
    for (std::uint64_t at = 0; at < length;) {
        const std::span<char> piece = std::span(buffer).first(std::min(buffer.size(), length - at));
        QV_TRY(const std::size_t count,
               log.read_at(at, {reinterpret_cast<std::uint8_t*>(piece.data()), piece.size()}));
        if (count < piece.size()) return fail("the log was cut short");
        const std::size_t lines = whole_lines({piece.data(), count}, at + count == length).size();
        if (lines == 0) {  // one line is longer than the buffer
            buffer.resize(2 * buffer.size());
            continue;
        }
        QV_TRY(look(at, piece.first(lines)));
        at += lines;
    }
    return {};
}

Result<std::uint64_t> mask_file(const platform::File& log, const Find& find) {
    // Each piece is written back in one go, so nobody else may mask something in it meanwhile.
    static auto& one_at_a_time = *new std::mutex;
    const std::scoped_lock lock(one_at_a_time);

    QV_TRY(const auto info, log.info());
    std::vector<ByteRange> found;
    const auto mask_lines = [&](std::uint64_t offset, std::span<char> lines) -> Result<> {
        found.clear();
        find({lines.data(), lines.size()}, found);
        if (found.empty()) return {};
        mask(lines, found);
        const std::size_t begin = std::ranges::min(found, {}, &ByteRange::begin).begin;
        const std::size_t end = std::ranges::max(found, {}, &ByteRange::end).end;
        return log.write_at(offset + begin, std::string_view(lines.data() + begin, end - begin));
    };
    QV_TRY(read_lines(log, info.size, mask_lines));
    return info.size;
}

void find_terms(std::string_view lines, std::span<const std::string> terms, std::vector<ByteRange>& found) {
    for (const std::string& term : terms) {
        if (term.size() < 4) continue;
        for (std::size_t at = lines.find(term); at != std::string_view::npos;
             at = lines.find(term, at + term.size())) {
            found.push_back({at, at + term.size()});
        }
    }
}

void find_link_secrets(std::string_view lines, std::vector<ByteRange>& found) {
    constexpr std::string_view mark = "://";
    for (std::size_t at = lines.find(mark); at != lines.npos; at = lines.find(mark, at)) {
        at += mark.size();
        const std::size_t end = std::min(lines.find_first_of(" \t\r\n\"'", at), lines.size());
        const std::string_view address = lines.substr(at, end - at);
        const std::size_t login = address.substr(0, address.find_first_of("/?#")).rfind('@');
        if (login != address.npos) found.push_back({at, at + login});
        const std::size_t query = address.find('?');
        if (query != address.npos) found.push_back({at + query + 1, end});
        const auto [begin, last] = login_in_path(address.substr(0, address.find_first_of("?#")));
        if (begin < last) found.push_back({at + begin, at + last});
        at = end;
    }
}

std::string mask_link_secrets(std::string_view text) {
    std::string masked(text);
    std::vector<ByteRange> found;
    find_link_secrets(masked, found);
    mask(masked, found);
    return masked;
}

void RequestFinder::find(std::string_view lines, std::vector<ByteRange>& found) {
    const std::size_t from = std::min<std::uint64_t>(skip_, lines.size());
    skip_ -= from;
    for (std::size_t at = from; at < lines.size(); ++at) {
        if (lists_headers_) {
            const std::size_t end = std::min(lines.find('\n', at), lines.size());
            lists_headers_ = !closes_header_list(lines.substr(at, end - at));
            if (lists_headers_) {
                found.push_back({at, end});
                at = end;
                continue;
            }
        }
        // Most characters begin nothing, and there may be a hundred million of them.
        const char first = lines[at];
        if (first != 'h' && first != 'H' && first != 'a' && first != 'A' && first != ';') continue;
        const std::string_view rest = lines.substr(at);
        const auto here = [&](std::string_view word) { return starts_with_ignoring_ascii_case(rest, word); };
        constexpr std::string_view headers = "AVOption headers";
        if (here("http://") || here("https://") || here("hex://") || here("http-header-fields")) {
            found.push_back({at, line_end(lines, at)});
            at = found.back().end;
        } else if (here("; path=")) {
            // The cookie itself stands before its path.
            const std::size_t blank = lines.substr(from, at - from).find_last_of(" \t\n\f\r");
            const std::size_t begin = blank == std::string_view::npos ? from : from + blank + 1;
            found.push_back({begin, line_end(lines, at)});
            at = found.back().end;
        } else if (here(headers)) {
            found.push_back({at + headers.size(), line_end(lines, at)});
            at = std::min(lines.find('\n', at), lines.size());
            lists_headers_ = true;
        }
    }
}

void PrivateFilmFinder::find(std::string_view lines, std::vector<ByteRange>& found) {
    for (std::size_t begin = 0; begin < lines.size();) {
        const std::size_t end = std::min(lines.find('\n', begin), lines.size());
        std::string_view line = lines.substr(begin, end - begin);
        const std::size_t message = message_begin(line);
        const LogLine parts{line.substr(0, message), line.substr(message)};
        // A file's name may contain line breaks, and with them any words.
        in_name_ = parts.is_mpvs_own() && (in_name_ || parts.message.starts_with("Opening done"));
        if (parts.ends_playback() && !in_name_) {
            plays_ = false;
            followed_ = 0;
        }
        const std::string_view words = parts.opening_words();
        if (words == parsing_list && line.ends_with("...")) line.remove_suffix(3);  // is no part of the name
        const std::size_t name = words.empty() ? 0 : message + words.size();
        bool opened_comes = !words.empty();  // the first path of such a line is what mpv opens
        const auto is_private = [&](std::string_view source) {
            const bool follow =
                std::exchange(opened_comes, false) || parts.is_mpvs_own() || followed_ < max_followed;
            if (follow) ++followed_;
            return is_private_(source, follow ? platform::Links::follow : platform::Links::keep);
        };
        std::size_t from = plays_ ? message : find_private_source(line, name, is_private);
        if (!words.empty()) {
            // The blank behind the words goes as well, a sign for whoever reads the masked log again.
            plays_ = plays_ || from < line.size() || line.substr(name).starts_with('*');
            if (plays_) from = name;
        }
        // yt-dlp tells a film's title and cookies before mpv opens it.
        if (parts.prefix.ends_with("[ytdl_hook] ")) {
            plays_ = plays_ || from < line.size() || parts.message.starts_with('*');
            if (plays_) from = message;
        }
        if (from < line.size()) found.push_back({begin + from, end});
        begin = end + 1;
    }
}

}  // namespace qv::home
