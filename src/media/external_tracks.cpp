#include "src/media/external_tracks.h"

#include <algorithm>
#include <deque>
#include <span>
#include <string_view>

#include "base/text.h"
#include "platform/files.h"
#include "platform/paths.h"

namespace qv::media {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view audio_extensions[] = {"mp3", "aac",  "ac3", "eac3", "dts", "thd", "flac", "wav",
                                                 "aif", "aiff", "ape", "wv",   "m4a", "mka", "oga",  "ogg",
                                                 "ogm", "opus", "wma", "amr",  "awb", "au",  "3gp"};
constexpr int deepest = 3;

struct Folder {
    fs::path path;
    std::string name;  // from the film's folder on
    int depth;
};

bool may_hold_tracks(const platform::FolderEntry& entry) {
    const std::string name = entry.name();
    return entry.is(platform::FileKind::folder) && is_valid_utf8(name) && !name.starts_with('.') &&
           name.find_first_of(":;") == std::string::npos;
}

bool has_extension(const fs::path& file, std::span<const std::string_view> extensions) {
    const std::string extension = file.extension().native();
    return !extension.empty() && is_valid_utf8(file.filename().native()) &&
           std::ranges::find(extensions, ascii_lower(extension.substr(1))) != extensions.end();
}

}  // namespace

ExternalTrackDirs find_external_tracks(const fs::path& film) {
    ExternalTrackDirs found;
    std::size_t budget = 4000;
    const auto entries_of = [&](const fs::path& folder) {
        auto entries = platform::readable_entries(folder, budget);
        budget -= entries.size();
        return entries;
    };

    const auto beside = platform::parent_folder(film);
    if (!beside) return found;
    std::deque<Folder> waiting;
    for (const auto& entry : entries_of(*beside)) {
        if (may_hold_tracks(entry)) waiting.push_back({entry.path, entry.name(), 1});
    }
    for (; !waiting.empty() && budget > 0; waiting.pop_front()) {
        const Folder folder = waiting.front();
        bool subs = false;
        bool audio = false;
        for (const auto& entry : entries_of(folder.path)) {
            if (may_hold_tracks(entry) && folder.depth < deepest) {
                waiting.push_back({entry.path, folder.name + "/" + entry.name(), folder.depth + 1});
            } else {
                subs = subs || has_extension(entry.path, subtitle_extensions);
                audio = audio || has_extension(entry.path, audio_extensions);
            }
        }
        if (subs) found.subs.push_back(folder.name);
        if (audio) found.audio.push_back(folder.name);
    }
    return found;
}

}  // namespace qv::media
