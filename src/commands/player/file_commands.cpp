#include "src/commands/player/file_commands.h"

#include <fmt/core.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "base/text.h"
#include "host/event_sink.h"
#include "platform/file_dialog.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/paths.h"
#include "platform/trash.h"
#include "src/media/color/screenshot.h"
#include "src/media/disk_wait.h"
#include "src/media/external_tracks.h"
#include "src/media/file_json.h"
#include "src/media/fonts/subtitle_fonts.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/media/release_hash.h"
#include "src/media/services/media_services.h"
#include "src/windows/playback/config_folder.h"

namespace qv::commands {
namespace {

namespace fs = std::filesystem;

// The files beside a file, itself included.
Result<std::vector<fs::path>> folder_entries(const fs::path& path) {
    const auto folder = platform::parent_folder(path);
    if (!folder) return fail("the file has no parent directory");
    QV_TRY(const auto entries, platform::list_folder(*folder));
    std::vector<fs::path> files;
    for (const platform::FolderEntry& entry : entries) {
        if (entry.is(platform::FileKind::folder) || entry.name().starts_with('.')) continue;
        const bool has_address = entry.path.is_absolute() || is_valid_utf8(entry.path.native());
        if (has_address) files.push_back(entry.path);
    }
    return files;
}

std::vector<bool> paths_exist(const std::vector<fs::path>& paths) {
    std::vector<bool> exist;
    for (const fs::path& path : paths) exist.push_back(platform::path_exists(path));
    return exist;
}

// Work that gives up on a silent disk, with "the disk does not answer".
template <class Argument, class Value>
auto in_time(Value (*work)(const Argument&)) {
    return [work](const Argument& argument) { return net::block_on(media::in_time(work, argument)); };
}

media::ExternalTrackDirs external_track_dirs(const fs::path& film) {
    return in_time(media::find_external_tracks)(film).value_or(media::ExternalTrackDirs());
}

Result<Json> release_hash(const fs::path& path) {
    if (path.native().contains("://")) return fail("not a local file");
    if (media::is_private_media(path.native())) return fail("private");
    QV_TRY(const auto found, media::release_file_hash(path));
    return JsonObject{{"hash", fmt::format("{:016x}", found.hash)}, {"size", found.size}};
}

using Media = std::shared_ptr<media::MediaServices>;

// The path of a file whose disk answers.
Result<fs::path> find_file(const std::string& source) {
    fs::path path = media::path_of_source(source).value_or(source);
    if (!path.is_absolute()) return fail("not an absolute path");
    QV_TRY(const auto info, platform::file_info(path));
    if (info.kind != platform::FileKind::file) return fail("not a file");
    static_cast<void>(media::is_file_that_answers(path));  // waits until it does
    return path;
}

Result<> move_to_trash(const Media& media, const std::string& source, const fs::path& path) {
    const auto is_of_file = media::sources_under(source);  // which asks where the file lies
    const auto moved = platform::move_to_trash(path);
    if (moved) {
        media->forget_copies(is_of_file, nullptr);
        return {};
    }
    if (moved.error().kind() == ErrorKind::cancelled)
        return fail("the move to the Recycle Bin was cancelled");
    return fail(fmt::format("the file was not moved to the Recycle Bin (error {})", moved.error().message()));
}

Result<> trash_file(const Media& media, const std::string& source) {
    const auto is_wanted = [] { return Result<>(); };  // also while the player closes
    auto found = net::block_on(media::answer_in_time(net::on_pool(find_file, source), is_wanted));
    if (!found && found.error().kind() == ErrorKind::timed_out) return fail(found.error());
    // Nothing reads the file any more then. A preview that is being made of it may take long.
    media->storyboard().stop(source);
    media->forget_cached_thumbs_and_fingerprints(source);
    QV_TRY(const fs::path path, std::move(found));
    const auto moved =
        net::block_on(media::answer_in_time(net::on_pool(move_to_trash, media, source, path), is_wanted));
    if (moved || moved.error().kind() != ErrorKind::timed_out) return moved;
    return fail("the disk does not answer, and may still move the file to the Recycle Bin");
}

void add_font_commands(Commands& commands) {
    commands.implement("mpv", "subtitleFontsDir", []() -> Result<std::string> {
        QV_TRY(const fs::path folder, media::subtitle_fonts_dir());
        return path_text(folder);
    });
    commands.implement("mpv", "subtitleFontsList", media::list_subtitle_fonts);
    commands.implement("mpv", "subtitleFontAdd", [](const fs::path& file) {
        auto font = media::add_subtitle_font(file);
        if (font) windows::link_fonts(media::subtitle_fonts_path());
        return font;
    });
    commands.implement("mpv", "subtitleFontRemove", [](std::string name) {
        const auto removed = media::remove_subtitle_font(name);
        windows::link_fonts(media::subtitle_fonts_path());
        return removed;
    });
}

}  // namespace

void add_file_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player,
                       const std::shared_ptr<media::MediaServices>& media) {
    commands.implement("mpv", "folderEntries", in_time(folder_entries));
    commands.implement("mpv", "pathsExist", in_time(paths_exist));
    commands.implement("mpv", "externalTrackDirs", external_track_dirs);
    commands.implement("mpv", "releaseHash", in_time(release_hash));
    commands.implement("mpv", "trashFile",
                       [media](const std::string& path) { return trash_file(media, path); });
    commands.implement("mpv", "screenshotToClipboard", media::move_screenshot_to_clipboard);
    commands.implement("mpv", "openDialog", [player](bool multiple, bool folders) {
        host::Window* window = player->window;
        auto files = platform::run_open_file_dialog({.multiple = multiple,
                                                     .folders = folders,
                                                     .window = window ? window->window().id() : 0,
                                                     .stop = host::closing_token()});
        if (!files) platform::log_line("[quorvane] no files can be chosen: {}", files.error().message());
        return std::move(files).value_or(std::vector<fs::path>());
    });
    add_font_commands(commands);
}

}  // namespace qv::commands
