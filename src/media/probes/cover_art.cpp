#include "src/media/probes/cover_art.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/text.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "src/media/decode/media_input.h"
#include "src/media/disk_wait.h"
#include "src/media/probes/media_tags.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr int max_cover_bytes = 16 << 20;

Bytes embedded_cover(const fs::path& song) {
    const auto input = open_media_header(song);
    if (!input) return {};
    for (const AVStream* stream : input->streams()) {
        const AVPacket& picture = stream->attached_pic;
        if ((stream->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0 && picture.size > 0 &&
            picture.size <= max_cover_bytes) {
            return {picture.data, picture.data + picture.size};
        }
    }
    return {};
}

struct Candidate {
    fs::path path;
    std::string stem;  // in lower case
};

// Looks at the names first: interfaces ask for each of thousands of songs in one folder.
std::vector<Candidate> pictures_in(const fs::path& folder) {
    std::vector<Candidate> pictures;
    for (const fs::path& path : platform::paths_in(folder)) {
        const std::string ending = ascii_lower(path.extension().native());
        if (!is_one_of(ending, ".jpg", ".jpeg", ".png", ".webp")) continue;
        const auto info = platform::file_info(path, platform::Links::keep);
        if (info && info->kind == platform::FileKind::file && info->size <= max_cover_bytes &&
            !path.filename().native().starts_with('.')) {
            pictures.push_back({path, lower_case(path.stem().native())});
        }
    }
    std::ranges::sort(pictures, {}, &Candidate::path);
    return pictures;
}

std::optional<fs::path> cover_beside(const fs::path& song) {
    const auto folder = platform::parent_folder(song);
    if (!folder) return std::nullopt;
    const std::vector<Candidate> pictures = pictures_in(*folder);
    const auto namesake = std::ranges::find(pictures, lower_case(song.stem().native()), &Candidate::stem);
    if (namesake != pictures.end()) return namesake->path;
    for (const std::string word : {"cover", "folder", "front", "album", "albumart", "thumb"}) {
        for (const Candidate& picture : pictures) {
            if (picture.stem == word || picture.stem.starts_with(word + "_")) return picture.path;
        }
    }
    return pictures.size() == 1 ? std::optional(pictures.front().path) : std::nullopt;
}

}  // namespace

Bytes read_cover_art(const fs::path& song) {
    if (!lacks_url_scheme(song.native()) || !is_file_in_time(song, wanted_until_closing)) return {};
    if (Bytes embedded = embedded_cover(song); !embedded.empty()) return embedded;
    const auto cover = cover_beside(song);
    if (!cover) return {};
    const std::string content = platform::read_file(*cover, max_cover_bytes).value_or("");
    return {content.begin(), content.end()};
}

}  // namespace qv::media
