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

std::vector<std::string> find_tagged_subtitles(const fs::path& film) {
    const std::string beginning = film.stem().native() + ".";
    std::vector<std::string> found;
    std::error_code error;
    for (fs::directory_iterator entry(film.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().stem();
        std::string_view tag = name;
        if (entry->path().extension() == ".srt" && take_prefix(tag, beginning) && is_tag(tag))
            found.push_back(entry->path());
    }
    std::ranges::sort(found);
    return found;
}

bool has_subtitles(const Mpv& mpv) {
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i)
        if (mpv.text(fmt::format("track-list/{}/type", i).c_str()) == "sub") return true;
    return false;
}

}  // namespace

void add_tagged_subtitles(const Mpv& mpv) {
    const auto film = media::path_of_source(mpv.raw_text("path").value_or(""));
    if (!film || !film->is_absolute() || mpv.text("sub-auto") != "exact") return;
    const auto found = platform::run_with_timeout("subtitles", disk_patience,
                                                  [film = *film] { return find_tagged_subtitles(film); });
    if (!found || found->empty()) return;
    const bool shows_one = !has_subtitles(mpv) && mpv.text("sid") == "auto";
    for (const std::string& file : *found) {
        const char* command[] = {"sub-add", file.c_str(), "auto", nullptr};
        const int code = mpv.lib().mpv_command(mpv.handle(), command);
        if (code < 0) platform::log_warn("mpv", "subtitles are left out: {}", mpv.lib().error_text(code));
    }
    if (shows_one) mpv.set_property("file-local-options/sid", "1");
}

}  // namespace qv::windows
