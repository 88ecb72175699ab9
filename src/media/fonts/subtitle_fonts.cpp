#include "src/media/fonts/subtitle_fonts.h"

#include <fmt/core.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <utility>

#include "base/text.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "platform/program.h"
#include "src/home/folders.h"
#include "src/media/fonts/font_names.h"

namespace qv::media {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view copy_extension = ".part";
constexpr std::chrono::hours abandoned_after{1};

// A crash may leave a copy half written, and mpv would take it for a font.
void remove_abandoned_copies(const fs::path& folder) {
    const auto now = std::chrono::system_clock::now();
    for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
        if (entry.path.extension() == copy_extension && entry.is(platform::FileKind::file) &&
            entry.info->modified < now - abandoned_after) {
            static_cast<void>(platform::remove_file(entry.path));  // the next call tries again
        }
    }
}

std::vector<std::string> families_of(const fs::path& file) {
    const auto font = platform::File::open(file, platform::OpenFor::reading);
    return font ? read_font_family_names(*font) : std::vector<std::string>();
}

std::pair<std::string, std::string> sort_key(const SubtitleFont& font) {
    return {lower_case(font.families.empty() ? font.name : font.families.front()), lower_case(font.name)};
}

// Moves a complete copy to its name, which nobody may have taken meanwhile.
Result<> publish(const fs::path& copy, const fs::path& target) {
    const auto linked = platform::link_file(copy, target);
    if (linked) return {};
    if (linked.error().kind() == ErrorKind::already_exists || platform::path_exists(target)) {
        return fail("font_exists", ErrorKind::already_exists);
    }
    // Some disks know no links.
    return with_context(platform::rename_path(copy, target), "cannot install custom font");
}

// Deletes a copy that could not be finished, and returns the error to report.
Error remove_incomplete_font_file(const fs::path& copy, Error reason) {
    const auto removed = platform::remove_file(copy);
    if (removed) return reason;
    return Error(fmt::format("{}; cannot remove incomplete font file: {}", reason.message(),
                             removed.error().message()));
}

// Returns how many bytes there were; stops behind the largest size that a font may have.
Result<std::uint64_t> copy_content(const platform::File& from, const platform::File& to) {
    Bytes buffer(64 * 1024);
    std::uint64_t copied = 0;
    while (copied <= max_font_bytes) {
        QV_TRY(const std::size_t count, from.read_at(copied, buffer));
        if (count == 0) break;
        QV_TRY(to.write_at(copied, ByteView(buffer.data(), count)));
        copied += count;
    }
    QV_TRY(to.flush());
    return copied;
}

Result<> copy_font(const platform::File& font, std::uint64_t size, const fs::path& copy) {
    QV_TRY(const auto file, with_context(platform::File::open(copy, platform::OpenFor::emptying),
                                         "cannot install custom font"));
    const auto copied = with_context(copy_content(font, file), "cannot copy selected font");
    if (copied == size) return {};
    return fail(remove_incomplete_font_file(
        copy, copied ? Error("font file changed while being copied") : copied.error()));
}

Result<> install(const platform::File& font, std::uint64_t size, const fs::path& target) {
    if (platform::is_file(target)) return fail("font_exists", ErrorKind::already_exists);
    if (platform::path_exists(target)) {
        return fail(fmt::format("cannot install custom font: {} is in the way", path_text(target)));
    }
    static std::atomic<std::uint32_t> counter = 0;
    const fs::path copy =
        target.parent_path() / fmt::format("{}-{}{}", platform::process_id(), counter++, copy_extension);
    QV_TRY(copy_font(font, size, copy));
    auto named = publish(copy, target);
    static_cast<void>(platform::remove_file(copy));  // it has gone already when it was renamed
    return named;
}

}  // namespace

fs::path subtitle_fonts_path() { return home::resolve_first_player_dir() / "subtitle-fonts"; }

Result<fs::path> subtitle_fonts_dir() {
    fs::path folder = subtitle_fonts_path();
    QV_TRY(with_context(platform::create_folders(folder), "cannot create custom font directory"));
    remove_abandoned_copies(folder);
    return folder;
}

bool is_font_file_name(std::string_view name) {
    const std::size_t dot = name.rfind('.');
    if (!platform::is_plain_name(name) || !is_valid_utf8(name) || dot == 0 || dot == std::string_view::npos) {
        return false;
    }
    const std::string extension = ascii_lower(name.substr(dot + 1));
    return extension == "ttf" || extension == "otf" || extension == "ttc" || extension == "otc";
}

Result<std::vector<SubtitleFont>> list_subtitle_fonts() {
    QV_TRY(const fs::path folder, subtitle_fonts_dir());
    QV_TRY(const auto entries,
           with_context(platform::list_folder(folder), "cannot read custom font directory"));
    std::vector<SubtitleFont> fonts;
    for (const platform::FolderEntry& entry : entries) {
        if (!entry.info) return fail(entry.info.error());
        if (entry.is(platform::FileKind::folder) || entry.is(platform::FileKind::link)) continue;
        if (is_font_file_name(entry.name())) fonts.push_back({entry.name(), families_of(entry.path)});
    }
    std::ranges::stable_sort(fonts, {}, sort_key);
    return fonts;
}

Result<SubtitleFont> add_subtitle_font(const fs::path& file) {
    QV_TRY(const fs::path folder, subtitle_fonts_dir());
    QV_TRY(const fs::path source, platform::canonical_path(file));
    const std::string name = source.filename().native();
    if (!platform::is_file(source) || !is_font_file_name(name)) return fail("font_invalid");
    QV_TRY(const auto font, platform::File::open(source, platform::OpenFor::reading));
    QV_TRY(const auto info, font.info());
    if (info.size == 0 || info.size > max_font_bytes) return fail("font_size");
    const auto families = read_font_family_names(font);
    if (families.empty()) return fail("font_invalid");
    QV_TRY(install(font, info.size, folder / name));
    return SubtitleFont{name, families};
}

Result<> remove_subtitle_font(const std::string& name) {
    QV_TRY(const fs::path folder, subtitle_fonts_dir());
    if (!is_font_file_name(name)) return fail("invalid font name");
    if (!platform::is_file(folder / name, platform::Links::keep)) return fail("font does not exist");
    return with_context(platform::remove_file(folder / name), "cannot remove custom font");
}

}  // namespace qv::media
