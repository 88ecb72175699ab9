#include "src/cast/convert/plain_subtitles.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "base/encoding.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/random.h"
#include "src/media/credits/subtitle_cues.h"
#include "src/media/decode/media_input.h"
#include "src/media/ffmpeg/subtitle_encoding.h"
#include "src/media/media_source.h"

namespace qv::cast {

using media::append;

namespace {

constexpr std::size_t max_text_size = std::size_t{64} << 20;
constexpr std::size_t max_markup_size = 1000;
constexpr std::size_t max_shown_cues = 8;
constexpr std::string_view arrow = "-->";

struct Cue {
    std::int64_t start = 0;  // in milliseconds
    std::int64_t end = 0;    // not behind the start where the file names none
    std::string text;
};

std::optional<std::int64_t> milliseconds(std::string_view stamp) {
    constexpr double max_seconds = 100 * 3600;
    const auto seconds = media::parse_cue_time(stamp);
    if (!seconds || !(*seconds >= 0 && *seconds < max_seconds)) return std::nullopt;
    return round_to_integer<std::int64_t>(*seconds * 1000);
}

std::string stamp(std::int64_t time) {
    return fmt::format("{:02}:{:02}:{:02},{:03}", time / 3'600'000, time / 60'000 % 60, time / 1000 % 60,
                       time % 1000);
}

// "m 0 0 l 100 0 100 100": what is left of a shape that SSA/ASS draws.
bool is_drawing(std::string_view text) {
    if (take_word(text) != "m") return false;
    int numbers = 0;
    for (std::string_view word = take_word(text); !word.empty(); word = take_word(text)) {
        if (parse_decimal(word))
            ++numbers;
        else if (!is_one_of(word, "m", "n", "l", "b", "s", "p", "c"))
            return false;
    }
    return numbers > 1;
}

bool starts_with_tag(std::string_view text) {
    if (!take_prefix(text, "<")) return false;
    if (text.starts_with('/')) text.remove_prefix(1);
    return std::ranges::any_of(std::array{"i", "b", "u", "s", "font"}, [text](std::string_view name) {
        return starts_with_ignoring_ascii_case(text, name) &&
               is_one_of(text.substr(name.size(), 1), " ", ">");
    });
}

// The tag or override code at the start of the text; empty when there is none.
std::string_view leading_markup(std::string_view text) {
    const bool is_tag = starts_with_tag(text);
    if (!is_tag && !text.starts_with("{\\")) return {};
    const std::size_t end = text.substr(0, max_markup_size).find(is_tag ? '>' : '}');
    return end == std::string_view::npos ? std::string_view() : text.substr(0, end + 1);
}

// Empty when nothing is to be read in it.
std::string without_markup(std::string_view text) {
    std::string plain, words;
    bool line_has_ended = false;
    const auto begin_line = [&] {
        if (std::exchange(line_has_ended, false) && !words.empty()) plain += '\n';
    };
    while (!text.empty()) {
        if (const std::string_view markup = leading_markup(text); !markup.empty()) {
            text.remove_prefix(markup.size());
            const std::string tag = ascii_lower(markup);
            const bool opens = is_one_of(tag, "<i>", "<b>");
            if (opens) begin_line();
            if (opens || is_one_of(tag, "</i>", "</b>")) plain += tag;
        } else if (take_prefix(text, "\n")) {
            line_has_ended = true;
        } else if (line_has_ended && text.starts_with(' ')) {
            text.remove_prefix(1);
        } else {
            begin_line();
            const char next = take_prefix(text, "\\h") ? ' ' : std::exchange(text, text.substr(1)).front();
            plain += next;
            words += next;
        }
    }
    // Receivers would take what follows an arrow for a time.
    for (std::size_t at = 0; (at = plain.find(arrow, at)) != std::string::npos;) plain.insert(at + 2, 1, ' ');
    const bool is_legible = !trim(words).empty() && !is_drawing(words);
    return is_legible ? plain : std::string();
}

class SubripReader {
public:
    // WebVTT has them too, and web pages have arrows.
    static bool has_times(std::string_view text) {
        if (trim(text).starts_with("WEBVTT")) return false;
        while (!text.empty()) {
            const std::string_view line = take_until(text, '\n');
            const std::size_t at = line.find(arrow);
            if (at != std::string_view::npos && milliseconds(line.substr(0, at))) return true;
        }
        return false;
    }

    void read_line(std::string_view line) {
        const std::size_t at = line.find(arrow);
        const auto start = at != std::string_view::npos ? milliseconds(line.substr(0, at)) : std::nullopt;
        if (start) {
            if (!std::ranges::all_of(last_line_, is_ascii_digit)) add_last_line();  // else the cue's number
            last_line_ = {};
            close_cue();
            std::string_view rest = line.substr(at + arrow.size());
            cue_ = Cue{*start, milliseconds(take_word(rest)).value_or(0), {}};
        } else if (!line.empty()) {
            add_last_line();
            last_line_ = line;
        }
    }

    std::vector<Cue> finish() && {
        add_last_line();
        close_cue();
        return std::move(cues_);
    }

private:
    void add_last_line() {
        if (cue_) cue_->text.append(last_line_).append("\n");
    }

    void close_cue() {
        if (cue_) cue_->text = without_markup(cue_->text);
        if (cue_ && !cue_->text.empty()) cues_.push_back(*std::move(cue_));
        cue_.reset();
    }

    std::vector<Cue> cues_;
    std::optional<Cue> cue_;
    std::string_view last_line_;
};

// What is to be seen, cue by cue in the order of their starts.
class Screen {
public:
    void add(Cue cue) {
        // Lines that follow each other are not to flash up together.
        constexpr std::int64_t brief_overlap = 200;
        show_until(cue.start);
        std::erase_if(shown_, [&](const Cue& older) {
            return older.start < cue.start && older.end - cue.start < brief_overlap;
        });
        const auto same = std::ranges::find(shown_, cue.text, &Cue::text);
        if (same != shown_.end()) {
            same->end = std::max(same->end, cue.end);
            return;
        }
        shown_.push_back(std::move(cue));
        // Letters of a sign, each with a place of its own, are not to hide what is spoken.
        const auto length = [](const Cue& one) { return one.text.size(); };
        if (shown_.size() > max_shown_cues) shown_.erase(std::ranges::min_element(shown_, {}, length));
    }

    Result<std::string> finish() && {
        if (!shown_.empty()) show_until(std::ranges::max_element(shown_, {}, &Cue::end)->end);
        write_last();
        if (built_ > max_text_size) return fail("too many subtitles at once");
        return std::move(text_);
    }

private:
    void show_until(std::int64_t time) {
        while (!shown_.empty() && now_ < time) {
            const std::int64_t next = std::min(time, std::ranges::min_element(shown_, {}, &Cue::end)->end);
            show(now_, next);
            now_ = next;
            std::erase_if(shown_, [&](const Cue& cue) { return cue.end <= now_; });
        }
        now_ = time;
    }

    void show(std::int64_t start, std::int64_t end) {
        if (built_ > max_text_size) return;
        std::string text;
        for (const Cue& cue : shown_) text = text.empty() ? cue.text : cue.text + "\n" + text;
        built_ += text.size();
        if (last_.end == start && last_.text == text) {
            last_.end = end;
            return;
        }
        write_last();
        last_ = {start, end, std::move(text)};
    }

    void write_last() {
        if (last_.text.empty()) return;
        text_ += fmt::format("{}\n{} {} {}\n{}\n\n", ++count_, stamp(last_.start), arrow, stamp(last_.end),
                             last_.text);
    }

    std::int64_t now_ = 0;
    std::vector<Cue> shown_;  // now
    Cue last_;                // to be written, unless it goes on
    int count_ = 0;
    std::size_t built_ = 0;  // bytes, also of texts that go on
    std::string text_;
};

// MicroDVD counts the film's frames. Where the file names no rate, ffmpeg takes it for 23.976.
media::FfmpegArguments frame_rate_arguments(const SubtitleFile& subtitles) {
    const auto text = media::open_media_input(media::source_of_file(subtitles.path));
    if (!text || std::string_view(text->context().iformat->name) != "microdvd") return {};
    const auto film = media::open_media_input(media::source_of_file(subtitles.film));
    const AVStream* picture = film ? film->best_stream(AVMEDIA_TYPE_VIDEO) : nullptr;
    if (picture == nullptr || picture->avg_frame_rate.num <= 0) return {};
    const AVRational rate = picture->avg_frame_rate;
    return {"-f", "microdvd", "-subfps", fmt::format("{}/{}", rate.num, rate.den)};
}

Result<std::string> read_as_subrip(const SubtitleFile& subtitles, const std::filesystem::path& copy,
                                   const RunFfmpeg& run_ffmpeg) {
    if (ends_with_ignoring_ascii_case(subtitles.path.native(), ".srt")) {
        QV_TRY(const std::string text, platform::read_file(subtitles.path, max_text_size));
        std::string subrip = decode_text(text, guess_encoding(text));
        std::ranges::replace(subrip, '\r', '\n');  // some old files have nothing else
        if (SubripReader::has_times(subrip)) return subrip;
    }
    media::FfmpegArguments arguments{"-nostdin", "-y", "-v", "error", "-protocol_whitelist", "file"};
    append(arguments, media::subtitle_encoding_arguments(subtitles.path));
    append(arguments, frame_rate_arguments(subtitles));
    append(arguments, {"-i", "file:" + subtitles.path.native()});
    append(arguments, {"-map", fmt::format("0:s:{}", subtitles.index), "-f", "srt", "file:" + copy.native()});
    QV_TRY(run_ffmpeg(arguments));
    return platform::read_file(copy, max_text_size);
}

Result<> write_plain_subtitles(const SubtitleFile& subtitles, const std::filesystem::path& copy,
                               const RunFfmpeg& run_ffmpeg) {
    QV_TRY(const std::string subrip, read_as_subrip(subtitles, copy, run_ffmpeg));
    QV_TRY(const std::string plain, plain_subrip(subrip));
    return platform::replace_file(copy, plain);
}

}  // namespace

Result<std::string> plain_subrip(std::string_view subrip) {
    SubripReader reader;
    while (!subrip.empty()) reader.read_line(trim(take_until(subrip, '\n')));
    std::vector<Cue> cues = std::move(reader).finish();
    std::ranges::stable_sort(cues, {}, &Cue::start);
    constexpr std::int64_t open_end = 10'000;
    for (Cue& cue : cues) {
        if (cue.end > cue.start) continue;
        const auto next = std::ranges::upper_bound(cues, cue.start, {}, &Cue::start);
        cue.end = next == cues.end() ? cue.start + open_end : next->start;
    }
    Screen screen;
    for (Cue& cue : cues) screen.add(std::move(cue));
    return std::move(screen).finish();
}

bool is_subtitle_file(std::string_view source) {
    const auto path = media::path_of_source(source);
    return path && !is_one_of(ascii_lower(path->extension().native()), ".mkv", ".mks", ".mka", ".webm",
                              ".mp4", ".m4v", ".mov", ".ts", ".m2ts", ".avi", ".ogm");
}

Result<CastCache::SharedClaim> copy_plain_subtitles(CastCache& cache, const SubtitleFile& subtitles,
                                                    const RunFfmpeg& run_ffmpeg) {
    cache.open();
    const std::filesystem::path folder = cache.copies_folder(false) / ".subs";
    QV_TRY(platform::create_folders(folder));
    const auto copy =
        cache.claim(folder / fmt::format("{:016x}.srt", platform::random_number<std::uint64_t>()));
    const auto written = write_plain_subtitles(subtitles, copy->path(), run_ffmpeg);
    if (written) return copy;
    copy->discard();
    return fail(written.error());
}

}  // namespace qv::cast
