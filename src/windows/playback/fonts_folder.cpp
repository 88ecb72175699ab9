#include "src/windows/playback/fonts_folder.h"

#include <algorithm>
#include <system_error>

#include "platform/files.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

bool turns_config_on(const std::vector<CoreOption>& options) {
    const auto last = std::ranges::find(options.rbegin(), options.rend(), "config", &CoreOption::name);
    return last != options.rend() && last->value != "no";
}

// A link that leads elsewhere was made before the data folder was moved or copied.
Result<> ensure_link(const fs::path& target, const fs::path& link) {
    const auto is_right = [&] {
        std::error_code no_link;
        return fs::read_symlink(link, no_link) == target;
    };
    if (is_right()) return {};
    QV_TRY(platform::create_folders(link.parent_path()));
    if (platform::path_exists(link, platform::Links::keep)) QV_TRY(platform::remove_tree(link));
    auto linked = platform::link_folder(target, link);
    return is_right() ? Result<>() : linked;  // another player may have been first
}

}  // namespace

Result<> use_fonts_folder(const fs::path& fonts, std::vector<CoreOption>& options) {
    if (turns_config_on(options)) return {};
    std::error_code error;
    const fs::path target = fs::absolute(fonts, error);
    if (error) return fail(error.message());
    const fs::path config_dir = target.parent_path() / "mpv-home";
    const Result<> linked = ensure_link(target, config_dir / "fonts");
    // Without a configuration folder mpv keeps no positions of films, and this one is not to change that.
    options.insert(options.begin(), {"watch-later-directory", "/dev/null", true});
    options.push_back({"config", "yes", true});
    options.push_back({"config-dir", config_dir.native(), true});
    return linked;
}

}  // namespace qv::windows
