#include "src/windows/playback/config_folder.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <system_error>

#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/media/fonts/subtitle_fonts.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

std::optional<bool> wants_config(const std::vector<CoreOption>& options) {
    const auto last = std::ranges::find(options.rbegin(), options.rend(), "config", &CoreOption::name);
    return last == options.rend() ? std::nullopt : std::optional(last->value != "no");
}

fs::path whole_path(const fs::path& path) {
    std::error_code no_current_folder;
    return fs::absolute(path, no_current_folder);
}

fs::path config_dir_beside(const fs::path& fonts) { return fonts.parent_path() / "mpv-home"; }

// Another folder, in which mpv finds the fonts of `config_dir` and nothing else.
fs::path make_folder_for_fonts_alone(const fs::path& config_dir) {
    const fs::path folder = config_dir.parent_path() / "mpv-fonts";
    std::error_code is_there;  // link_fonts tells of a disk that takes no links
    fs::create_directory(folder, is_there);
    fs::create_directory_symlink(".." / config_dir.filename() / "fonts", folder / "fonts", is_there);
    return folder;
}

// Into a folder of the viewer's own. Of two files with one name his stays.
Result<> link_each_font(const fs::path& fonts, const fs::path& folder) {
    for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
        const bool is_ours = entry.is(platform::FileKind::link) &&
                             platform::read_link(entry.path).parent_path().filename() == fonts.filename();
        if (is_ours && !platform::path_exists(entry.path)) QV_TRY(platform::remove_file(entry.path));
    }
    for (const platform::FolderEntry& font : platform::readable_entries(fonts)) {
        const fs::path link = folder / font.name();
        if (!media::is_font_file_name(font.name()) || platform::path_exists(link, platform::Links::keep))
            continue;
        std::error_code error;
        fs::create_symlink(font.path, link, error);
        if (error) return fail(error.message());
    }
    return {};
}

Result<> make_links(const fs::path& fonts) {
    const fs::path folder = config_dir_beside(fonts) / "fonts";
    const fs::path target = platform::read_link(folder);
    // Without fonts there is no link, which would be in the way of a folder that the viewer brings.
    const bool has_fonts = !platform::readable_entries(fonts).empty();
    if (target == fonts && has_fonts) return {};
    // Perhaps made before the data folder was moved or copied. The viewer's own may lead to another folder of
    // that name, even to one whose disk is away.
    const bool may_be_ours = target.is_absolute() && target.filename() == fonts.filename();
    const bool is_ours =
        target == fonts ||
        (may_be_ours &&
         (platform::path_exists(target) ? platform::path_exists(config_dir_beside(target)) : has_fonts));
    if (is_ours) QV_TRY(platform::remove_file(folder));
    QV_TRY(platform::create_folders(folder.parent_path()));
    if (!has_fonts && !platform::is_folder(folder)) return {};
    if (platform::path_exists(folder, platform::Links::keep)) return link_each_font(fonts, folder);
    auto linked = platform::link_path(fonts, folder);
    return platform::read_link(folder) == fonts ? Result<>() : linked;  // another player may have been first
}

}  // namespace

void link_fonts(const fs::path& fonts) {
    const Result<> linked = make_links(whole_path(fonts));
    if (!linked) platform::log_warn("mpv", "added fonts are not used: {}", linked.error().message());
}

void use_config_folder(const fs::path& fonts, std::vector<CoreOption>& options) {
    const std::optional<bool> choice = wants_config(options);
    if (choice == true) return;
    link_fonts(fonts);
    // Without a configuration folder mpv keeps no positions of films, and this one is not to change that.
    options.insert(options.begin(), {"watch-later-directory", "/dev/null", true});
    options.push_back({"config", "yes", true});
    const fs::path config_dir = config_dir_beside(whole_path(fonts));
    const fs::path read_dir = choice == false ? make_folder_for_fonts_alone(config_dir) : config_dir;
    options.push_back({"config-dir", read_dir.native(), true});
    // mpv reads an included file at once, before it looks at the above. The places stay where they are.
    for (CoreOption& option : options) {
        if (choice != false && option.name != "include") continue;
        std::string_view file = option.value;
        if (take_prefix(file, "~~/") || take_prefix(file, "~~home/"))
            option.value = (config_dir / file).native();
    }
}

}  // namespace qv::windows
