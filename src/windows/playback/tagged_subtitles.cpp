#include "src/windows/playback/tagged_subtitles.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/media_source.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds disk_patience{1};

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
    std::error_code error;
    for (fs::directory_iterator entry(film.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().stem();
        std::string_view tag = name;
        if (entry->path().extension() == ".srt" && take_prefix(tag, beginning) && is_tag(tag))
            found.push_back({entry->path(), std::string(tag.substr(0, tag.find(' ')))});
    }
    std::ranges::sort(found, {}, &Subtitles::file);
    return found;
}

// One for each track of subtitles that the film has already: its file, or nothing.
std::vector<std::string> present_subtitles(const Mpv& mpv) {
    std::vector<std::string> files;
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        if (mpv.text((track + "type").c_str()) == "sub")
            files.push_back(mpv.raw_text((track + "external-filename").c_str()).value_or(""));
    }
    return files;
}

// The place of those that the viewer's option "slang" prefers, else of the first.
std::size_t preferred(const std::vector<Subtitles>& found, const std::string& languages) {
    for (const std::string_view wanted : split(languages, ',')) {
        const auto suits = [&](const Subtitles& one) {
            return !wanted.empty() && starts_with_ignoring_ascii_case(one.language, wanted);
        };
        const auto best = std::ranges::find_if(found, suits);
        if (best != found.end()) return static_cast<std::size_t>(best - found.begin());
    }
    return 0;
}

}  // namespace

void add_tagged_subtitles(const Mpv& mpv) {
    const auto film = media::path_of_source(mpv.raw_text("path").value_or(""));
    if (!film || !film->is_absolute() || mpv.text("sub-auto") != "exact") return;
    if (!mpv.flag("autoload-files", true)) return;
    auto found = platform::run_with_timeout("subtitles", disk_patience,
                                            [film = *film] { return find_tagged_subtitles(film); });
    const std::vector<std::string> present = present_subtitles(mpv);
    if (found)
        std::erase_if(*found,
                      [&](const Subtitles& one) { return std::ranges::count(present, one.file) > 0; });
    if (!found || found->empty()) return;
    for (const auto& [file, language] : *found) {
        const char* command[] = {"sub-add", file.c_str(), "auto", "", language.c_str(), nullptr};
        const int code = mpv.lib().mpv_command(mpv.handle(), command);
        if (code < 0) platform::log_warn("mpv", "subtitles are left out: {}", mpv.lib().error_text(code));
    }
    // Not for this film alone: if the viewer switches them off, they stay off in the next one.
    if (present.empty() && mpv.text("sid") == "auto")
        mpv.set_property("sid",
                         std::to_string(preferred(*found, mpv.text("slang").value_or("")) + 1).c_str());
}

}  // namespace qv::windows
