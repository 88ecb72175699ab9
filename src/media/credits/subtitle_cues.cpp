#include "src/media/credits/subtitle_cues.h"

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"

namespace qv::media {
namespace {

constexpr std::uint64_t max_file_bytes = std::uint64_t{16} << 20;
constexpr std::string_view event_prefix = "Dialogue:";
constexpr std::string_view arrow = "-->";
constexpr int commas_before_event_text = 9;

std::string_view first_word(std::string_view text) {
    text = trim_start(text);
    for (std::string_view rest = text; !rest.empty();) {
        const std::size_t length = text.size() - rest.size();
        if (is_white_space(take_character(rest))) return text.substr(0, length);
    }
    return text;
}

Result<std::string> decode_strict_utf16(std::string_view bytes, bool big_endian) {
    const auto malformed = [] { return fail("malformed UTF-16", ErrorKind::invalid_input); };
    if (bytes.size() % 2 != 0) return malformed();
    std::string little_endian(bytes);
    bool pair_is_open = false;
    for (std::size_t i = 0; i < little_endian.size(); i += 2) {
        if (big_endian) std::swap(little_endian[i], little_endian[i + 1]);
        const int top_bits = little_endian[i + 1] & 0xfc;
        if ((top_bits == 0xdc) != pair_is_open) return malformed();
        pair_is_open = top_bits == 0xd8;
    }
    if (pair_is_open) return malformed();
    return decode_utf16le(little_endian);
}

Result<std::string> decode_by_byte_order_mark(std::string_view content) {
    if (content.starts_with("\xff\xfe")) return decode_strict_utf16(content.substr(2), false);
    if (content.starts_with("\xfe\xff")) return decode_strict_utf16(content.substr(2), true);
    return lossy_utf8(content.starts_with("\xef\xbb\xbf") ? content.substr(3) : content);
}

class CueParser {
public:
    void read_line(std::string_view line) {
        if (line.starts_with(event_prefix)) {
            std::string_view times = after_commas(line, 1);
            const std::string_view start = take_until(times, ',');
            open_cue(start, take_until(times, ','));
            text_ = after_commas(line, commas_before_event_text);
            close_cue();
        } else if (const std::size_t at = line.find(arrow); at != std::string_view::npos) {
            open_cue(line.substr(0, at), first_word(line.substr(at + arrow.size())));
        } else if (line.empty()) {
            close_cue();
        } else if (pending_) {
            text_.append(" ").append(line);
        }
    }

    std::vector<SubtitleCue> finish() && {
        close_cue();
        return std::move(cues_);
    }

private:
    void open_cue(std::string_view start_text, std::string_view end_text) {
        close_cue();
        const auto start = parse_cue_time(start_text);
        const auto end = parse_cue_time(end_text);
        if (start && end) pending_ = SubtitleCue{*start, *end};
    }

    void close_cue() {
        if (pending_ && !is_non_dialogue_text(text_)) cues_.push_back(*pending_);
        pending_.reset();
        text_.clear();
    }

    std::vector<SubtitleCue> cues_;
    std::optional<SubtitleCue> pending_;
    std::string text_;  // of the pending cue
};

}  // namespace

Result<std::vector<SubtitleCue>> parse_subtitle_cues(std::string_view content) {
    QV_TRY(const std::string text, decode_by_byte_order_mark(content));
    CueParser parser;
    for (std::string_view rest = text; !rest.empty();) parser.read_line(trim(take_until(rest, '\n')));
    return std::move(parser).finish();
}

Result<std::vector<SubtitleCue>> read_subtitle_cues(const std::filesystem::path& file) {
    if (file.native().contains("://")) return {};
    QV_TRY(const std::string content, platform::read_file(file, max_file_bytes));
    return parse_subtitle_cues(content);
}

std::optional<double> parse_cue_time(std::string_view text) {
    const auto colons = std::ranges::count(text, ':');
    if (colons != 1 && colons != 2) return std::nullopt;
    std::string stamp(trim(text));
    std::ranges::replace(stamp, ',', '.');
    std::string_view rest = stamp;
    const auto hours = colons == 2 ? parse_decimal(take_until(rest, ':')) : 0.0;
    const auto minutes = parse_decimal(take_until(rest, ':'));
    const auto seconds = parse_decimal(rest);
    if (!hours || !minutes || !seconds) return std::nullopt;
    return *hours * 3600 + *minutes * 60 + *seconds;
}

bool is_non_dialogue_text(std::string_view text) {
    constexpr std::u32string_view opening = U"(<[{";
    constexpr std::u32string_view closing = U")>]}";
    constexpr std::u32string_view notes = U"♪♫";
    std::size_t depth = 0;
    bool has_words = false;
    while (!text.empty()) {
        if (text.starts_with("\\N") || text.starts_with("\\n")) {  // a line break of SSA/ASS
            text.remove_prefix(2);
            continue;
        }
        const char32_t character = take_character(text);
        if (opening.contains(character)) ++depth;
        if (closing.contains(character) && depth > 0) --depth;
        if (depth > 0) continue;
        if (notes.contains(character)) return true;
        has_words = has_words || is_alphanumeric(character);
    }
    return !has_words;
}

std::string_view after_commas(std::string_view fields, int count) {
    for (int i = 0; i < count; ++i) take_until(fields, ',');
    return fields;
}

}  // namespace qv::media
