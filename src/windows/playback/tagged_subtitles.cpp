#include "src/windows/playback/tagged_subtitles.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/media_source.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds disk_patience{1};
constexpr std::string_view endings[] = {".srt", ".vtt", ".ass"};

// "pt-BR", "en (2)" or "zh-CN (3)"; mpv knows "en" by itself.
bool is_tag(std::string_view text) {
    const std::string_view language = text.substr(0, text.find_first_of("- "));
    text.remove_prefix(language.size());
    const std::string_view region = text.substr(0, text.find(' '));
    text.remove_prefix(region.size());
    return (language.size() == 2 || language.size() == 3) && std::ranges::all_of(language, is_ascii_letter) &&
           region.size() <= 5 && (text.empty() || (text.starts_with(" (") && text.ends_with(')'))) &&
           !(region.empty() && text.empty());
}

struct Subtitles {
    std::string file;
    std::string language;  // such as "pt-BR"
};

std::vector<Subtitles> find_tagged_subtitles(const fs::path& film) {
    const std::string beginning = film.stem().native() + ".";
    std::vector<Subtitles> found;
    for (const std::filesystem::path& path : platform::paths_in(film.parent_path())) {
        const std::string name = path.stem();
        std::string_view tag = name;
        const bool is_text = std::ranges::count(endings, path.extension().native()) > 0;
        if (is_text && take_prefix(tag, beginning) && is_tag(tag))
            found.push_back({path, std::string(tag.substr(0, tag.find(' ')))});
    }
    std::ranges::sort(found, {}, &Subtitles::file);
    return found;
}

// The files of subtitles that mpv has found by itself.
std::vector<Subtitles> present_subtitles(const Mpv& mpv) {
    std::vector<Subtitles> files;
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        if (mpv.text((track + "type").c_str()) != "sub" || !mpv.flag((track + "external").c_str())) continue;
        files.push_back({mpv.raw_text((track + "external-filename").c_str()).value_or(""),
                         mpv.text((track + "lang").c_str()).value_or("")});
    }
    return files;
}

// The first of those that the viewer's option "slang" prefers. Nothing where mpv has found one that is as
// good.
const Subtitles* best_of(const std::vector<Subtitles>& found, const std::vector<Subtitles>& present,
                         const std::string& languages) {
    const auto wanted = split(languages, ',');
    const auto rank = [&](const Subtitles& one) {
        return std::ranges::find_if(wanted, [&](std::string_view language) {
            return !language.empty() && starts_with_ignoring_ascii_case(one.language, language);
        });
    };
    const auto best = std::ranges::min_element(found, {}, rank);
    const bool is_better = std::ranges::all_of(present, [&](auto& one) { return rank(one) > rank(*best); });
    return is_better ? &*best : nullptr;
}

}  // namespace

void add_tagged_subtitles(const Mpv& mpv) {
    const auto film = media::path_of_source(mpv.raw_text("path").value_or(""));
    if (!film || !film->is_absolute() || mpv.text("sub-auto") != "exact") return;
    if (!mpv.flag("autoload-files", true)) return;
    auto found = platform::run_with_timeout("subtitles", disk_patience,
                                            [film = *film] { return find_tagged_subtitles(film); });
    if (!found || found->empty()) return;
    const std::vector<Subtitles> present = present_subtitles(mpv);
    std::erase_if(*found, [&](const Subtitles& one) {
        return std::ranges::count(present, one.file, &Subtitles::file) > 0;
    });
    if (found->empty()) return;
    const Subtitles* best = best_of(*found, present, mpv.text("slang").value_or(""));
    const std::string choice = mpv.text("sid").value_or("auto");
    for (const Subtitles& one : *found) {
        // mpv shows those with "auto" only where the viewer chooses them. The others are to it what files
        // beside a film are, which come before the film's own, and its option follows them.
        const char* choice_of_one = &one == best ? "select" : "auto";
        const int code = mpv.command({"sub-add", one.file.c_str(), choice_of_one, "", one.language.c_str()});
        if (code < 0) platform::log_warn("mpv", "subtitles are left out: {}", mpv.lib().error_text(code));
    }
    if (best) mpv.set_property("sid", choice);
}

}  // namespace qv::windows
