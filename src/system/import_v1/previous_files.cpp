#include "src/system/import_v1/previous_files.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/home/folders.h"
#include "src/home/mpv_conf.h"
#include "src/media/fonts/subtitle_fonts.h"
#include "src/system/import_v1/previous_mpv_conf.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;
using platform::log_line;

constexpr std::string_view fonts_folder_name = "subtitle-fonts";
constexpr std::string_view key_file_name = "opensubtitles.key";
constexpr std::uint64_t max_key_bytes = 64 * 1024;

// --- Fonts ----------------------------------------------------------------------------------------

struct FontFile {
    fs::path path;
    std::uint64_t size;
};

std::vector<FontFile> list_previous_fonts(std::span<const fs::path> folders) {
    std::vector<FontFile> fonts;
    for (const fs::path& folder : folders) {
        for (const platform::FolderEntry& entry : platform::readable_entries(folder / fonts_folder_name)) {
            if (!media::is_font_file_name(lossy_utf8(entry.name()))) continue;
            const auto info = platform::file_info(entry.path);
            if (!info || info->kind != platform::FileKind::file) continue;
            if (info->size > 0 && info->size <= media::max_font_bytes)
                fonts.push_back({entry.path, info->size});
        }
    }
    std::ranges::sort(fonts, {}, &FontFile::path);
    return fonts;
}

void import_fonts(const PreviousVersion& copy, ImportOutcome& outcome) {
    for (const FontFile& font : list_previous_fonts(copy.data_dirs)) {
        const auto added = media::add_subtitle_font(font.path);
        if (added) {
            ++outcome.fonts;
            continue;
        }
        const std::string reason = added.error().message();
        log_line("[import] font {} not copied: {}", path_text(font.path.filename()), reason);
        if (!is_one_of(reason, "font_exists", "font_invalid", "font_size")) ++outcome.failed;
    }
}

// --- Options --------------------------------------------------------------------------------------

Result<std::vector<MpvOption>> new_options(const PreviousVersion& copy) {
    const auto text = read_previous_mpv_conf(copy.config_dir);
    if (text) return filter_previous_mpv_conf(*text, player_mpv_conf_option_names());
    if (text.error().kind() == ErrorKind::not_found) return {};
    return fail(text.error());
}

void import_options(const PreviousVersion& copy, ImportOutcome& outcome) {
    const auto options = new_options(copy);
    if (!options) {
        log_line("[import] mpv.conf not read: {}", options.error().message());
        ++outcome.failed;
        return;
    }
    for (const auto& [name, value] : *options) {
        if (const auto set =
                home::set_mpv_conf_key(name, std::string(home::without_trailing_comment(value)))) {
            ++outcome.options;
        } else {
            log_line("[import] mpv.conf option {} not copied: {}", name, set.error().message());
            ++outcome.failed;
        }
    }
}

// --- The key --------------------------------------------------------------------------------------

Result<std::string> read_key_in(const fs::path& folder) {
    QV_TRY(const std::string text, platform::read_file(folder / key_file_name, max_key_bytes));
    if (!is_valid_utf8(text)) return fail("not text in UTF-8");
    std::string_view key = text;
    take_prefix(key, byte_order_mark);
    return std::string(trim(key));
}

std::optional<std::string> read_previous_opensubtitles_key(std::span<const fs::path> folders) {
    for (const fs::path& folder : folders) {
        if (const auto key = read_key_in(folder); key && !key->empty()) return *key;
    }
    return std::nullopt;
}

// A file that cannot be read may hold a key, and is never overwritten.
bool player_has_opensubtitles_key() {
    const auto key = read_key_in(home::resolve_data_dir());
    return key ? !key->empty() : key.error().kind() != ErrorKind::not_found;
}

Result<> copy_key(const PreviousVersion& copy) {
    const auto key = read_previous_opensubtitles_key(copy.data_dirs);
    if (!key) return fail("the previous version has none");
    const fs::path file = home::resolve_data_dir() / key_file_name;
    const fs::path temporary = fs::path(file) += ".part";
    // One that a crash left would keep its permissions. Usually there is none.
    static_cast<void>(platform::remove_file(temporary));
    QV_TRY(platform::create_file(temporary, *key, platform::Access::owner_only));
    auto renamed = platform::rename_path(temporary, file);
    if (!renamed) static_cast<void>(platform::remove_file(temporary));  // the first failure is reported
    return renamed;
}

void import_key(const PreviousVersion& copy, ImportOutcome& outcome) {
    if (player_has_opensubtitles_key()) return;
    if (const auto copied = copy_key(copy)) {
        outcome.api_key = true;
    } else {
        log_line("[import] {} not copied: {}", key_file_name, copied.error().message());
        ++outcome.failed;
    }
}

}  // namespace

ImportPreview preview_previous_files(const PreviousVersion& copy) {
    ImportPreview preview;
    const fs::path own_fonts = home::resolve_data_dir() / fonts_folder_name;
    for (const FontFile& font : list_previous_fonts(copy.data_dirs)) {
        if (platform::path_exists(own_fonts / font.path.filename())) continue;
        ++preview.fonts;
        preview.font_bytes += font.size;
    }
    if (const auto options = new_options(copy)) preview.options = options->size();
    preview.api_key = read_previous_opensubtitles_key(copy.data_dirs) && !player_has_opensubtitles_key();
    return preview;
}

ImportOutcome import_previous_files(const PreviousVersion& copy, ImportChoice choice) {
    ImportOutcome outcome;
    if (choice.fonts) import_fonts(copy, outcome);
    if (choice.options) import_options(copy, outcome);
    if (choice.api_key) import_key(copy, outcome);
    return outcome;
}

}  // namespace qv::system
