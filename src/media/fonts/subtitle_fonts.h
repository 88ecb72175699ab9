// The fonts that the viewer has added for subtitles: the files in the folder "subtitle-fonts" of the data
// folder. Any thread; every call reads the disk.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"
#include "base/result.h"

namespace qv::media {

inline constexpr std::uint64_t max_font_bytes = 100 * 1024 * 1024;

struct SubtitleFont {
    std::string name;                   // of the file
    std::vector<std::string> families;  // none when the file is no font
    bool operator==(const SubtitleFont&) const = default;

    static constexpr JsonField json[] = {
        json_field<&SubtitleFont::name>("name"),
        json_field<&SubtitleFont::families>("families"),
    };
};

// The folder, which may not exist. Does not touch the disk.
std::filesystem::path subtitle_fonts_path();

// The same, made when it is missing, and without the copies that a crash has left unfinished.
Result<std::filesystem::path> subtitle_fonts_dir();

// A plain file name that ends in ".ttf", ".otf", ".ttc" or ".otc".
bool is_font_file_name(std::string_view name);

// Sorted by family, then by file name.
Result<std::vector<SubtitleFont>> list_subtitle_fonts();

// Copies a font into the folder. The interface knows three errors by name: "font_invalid", "font_size"
// (empty, or more than 100 MiB) and "font_exists", which leaves the font that is there untouched.
Result<SubtitleFont> add_subtitle_font(const std::filesystem::path& file);

Result<> remove_subtitle_font(const std::string& name);

}  // namespace qv::media
