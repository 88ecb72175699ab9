#include "src/media/ffmpeg/unnamed_inputs.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <ranges>
#include <set>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/locked.h"
#include "platform/random.h"
#include "src/home/claimed_folders.h"
#include "src/media/decode/libav.h"
#include "src/media/indirect_sources.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view folders_name = "inputs";
constexpr std::chrono::seconds disk_timeout{1};

// FFmpeg tells some formats by their ending. Any other ending may be a word of the film's title.
bool has_known_ending(const fs::path& film) {
    if (!init_media_libraries()) return false;
    void* position = nullptr;
    while (const AVInputFormat* format = libav().av_demuxer_iterate(&position))
        if (libav().av_match_ext(film.c_str(), format->extensions) != 0) return true;
    return false;
}

// HLS, DASH, ffconcat and IMF. Subtitles are texts, too, and name no other files.
bool names_other_files(const fs::path& film) {
    constexpr std::string_view marks[] = {"#EXTM3U", "<MPD", "ffconcat ", "<CompositionPlaylist"};
    constexpr std::uint64_t max_list_size = 16 << 20;
    const std::string text =
        is_list_file(film) ? platform::read_file(film, max_list_size).value_or("") : std::string();
    return std::ranges::any_of(marks, [&](std::string_view mark) { return text.contains(mark); });
}

// As a value in a file of the format "ffmetadata". Behind a backslash, even an escaped one, a line goes on:
// only a null character ends it.
std::string escaped(std::string_view text) {
    std::string value;
    for (const char c : text) {
        if (std::string_view("=;#\\\r\n").contains(c)) value += '\\';
        value += c;
    }
    return value + '\0';
}

platform::Locked<std::set<fs::path>>& open_folders() {
    static auto& folders = *new platform::Locked<std::set<fs::path>>;
    return folders;
}

}  // namespace

struct UnnamedInputs::Folder {
    Folder(fs::path folder, platform::FileLock lock) : path(std::move(folder)), claim(std::move(lock)) {
        open_folders().with([&](auto& folders) { folders.insert(path); });
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    ~Folder() {
        static_cast<void>(platform::remove_tree(path));  // or else the next start does
        open_folders().with([&](auto& folders) { folders.erase(path); });
    }

    const fs::path path;
    const platform::FileLock claim;

    // A name that no other file has.
    std::string unused_name() const { return path.filename(); }

    static Result<std::shared_ptr<const Folder>> make_in(const fs::path& folders) {
        const fs::path path = folders / fmt::format("{:016x}", platform::random_number<std::uint64_t>());
        QV_TRY(auto claim, home::make_claimed_folder(path));
        return std::make_shared<const Folder>(path, std::move(claim));
    }
};

Result<UnnamedInputs> UnnamedInputs::replace_in(std::vector<std::string>& arguments) {
    Result<UnnamedInputs> inputs = fail("no folder");
    for (const fs::path& folders : home::session_folders(folders_name)) {
        std::vector<std::string> replaced = arguments;
        inputs = replace_in(replaced, folders);
        if (!inputs) continue;
        arguments = std::move(replaced);
        break;
    }
    return inputs;
}

Result<UnnamedInputs> UnnamedInputs::replace_in(std::vector<std::string>& arguments,
                                                const fs::path& folders) {
    UnnamedInputs inputs;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        std::string_view input = arguments[i];
        take_prefix(input, "file:");
        if (arguments[i - 1] != "-i" || !input.starts_with('/')) continue;
        if (!inputs.folder_) {
            QV_TRY(inputs.folder_, Folder::make_in(folders));
        }
        QV_TRY(arguments[i], inputs.link_to(input));
    }
    if (inputs.folder_) QV_TRY(inputs.hide_titles(arguments));
    return inputs;
}

Result<fs::path> UnnamedInputs::link_to(const fs::path& input) {
    const auto is_list =
        platform::run_with_timeout("list-check", disk_timeout, [input] { return names_other_files(input); });
    fs::path link = folder_->path / std::to_string(names_.size());
    if (is_list.value_or(false)) {
        QV_TRY(link, link_to_neighbours(input));
        link /= folder_->unused_name() + ".m3u8";  // on which newer versions of FFmpeg insist
    }
    if (has_known_ending(input)) link.replace_extension(input.extension());
    QV_TRY(platform::link_path(input, link));
    names_.emplace_back(link, input);
    return link;
}

// A list names files by where it lies itself: beside it, below or above.
Result<fs::path> UnnamedInputs::link_to_neighbours(const fs::path& list) {
    const fs::path own = list.lexically_normal().parent_path();
    fs::path place = folder_->path / std::to_string(names_.size()), folder;
    for (const fs::path& part : own) {
        folder /= part;
        place /= folder_->unused_name();
        QV_TRY(platform::create_folders(place));
        for (const platform::FolderEntry& entry : platform::readable_entries(folder))
            QV_TRY(platform::link_path(entry.path, place / entry.name()));
        names_.emplace_back(place, folder);
    }
    return place;
}

// They become a further input. Where one tag comes from there, ffmpeg copies no others by itself.
Result<> UnnamedInputs::hide_titles(std::vector<std::string>& arguments) const {
    std::string titles = ";FFMETADATA1\n";
    std::vector<std::string> other_tags;
    const auto input = std::ranges::count(arguments, "-i");
    int tracks = 0, hidden = 0;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        std::string_view option = arguments[i - 1], value = arguments[i];
        if (option == "-map") {
            const std::string_view file = take_until(value, ':');
            other_tags.push_back(fmt::format("-map_metadata:s:{}", tracks++));
            other_tags.push_back(fmt::format("{}:s:{}", file, value));
        } else if (take_prefix(option, "-metadata:") && take_prefix(value, "title=")) {
            titles += fmt::format("[STREAM]\ntitle={}\n", escaped(value));
            arguments[i - 1] = fmt::format("-map_metadata:{}", option);
            arguments[i] = fmt::format("{}:s:{}", input, hidden++);
        }
    }
    if (hidden == 0) return {};
    const fs::path file = folder_->path / "titles";
    QV_TRY(platform::create_file(file, titles));
    arguments.insert(arguments.end() - 1, other_tags.begin(), other_tags.end());  // ahead of the output
    const auto last_input = std::ranges::find(arguments.rbegin(), arguments.rend(), "-i").base() + 1;
    const std::string more[] = {"-f", "ffmetadata", "-i", file};
    arguments.insert(last_input, std::begin(more), std::end(more));
    return {};
}

std::string UnnamedInputs::name_again(std::string text) const {
    for (const auto& [link, input] : std::views::reverse(names_)) replace_all(text, link, input);
    return text;
}

void remove_own_inputs() {
    for (const fs::path& folder : open_folders().get()) static_cast<void>(platform::remove_tree(folder));
}

void remove_left_inputs() {
    for (const fs::path& folders : home::session_folders(folders_name)) home::remove_left_folders(folders);
}

}  // namespace qv::media
