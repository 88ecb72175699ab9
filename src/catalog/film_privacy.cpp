#include "src/catalog/film_privacy.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "engine/torrent/formats/magnet.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/torrent/dirs/roots.h"

namespace qv::catalog {

namespace {

// Where the info hash stands in "torrent:HASH…" and in a stream's address. Empty for a magnet link.
std::string_view info_hash_text(std::string_view source) {
    source = trim(source);
    constexpr std::string_view scheme = "torrent:";
    const bool is_named = starts_with_ignoring_ascii_case(source, scheme);
    const std::string_view file =
        is_named ? source.substr(scheme.size()) : media::streamed_torrent_file(source);
    return file.substr(0, file.find('/'));
}

bool is_blank(std::string_view text) { return trim(text).empty(); }

bool torrent_may_be_private(std::string_view source, const std::filesystem::path& torrents_folder) {
    const media::PrivateMediaList list = media::private_media();
    const bool hides_some = !std::ranges::all_of(list.paths, is_blank);
    if (!hides_some && !list.has_allowed_folders()) return false;
    if (hides_some && is_blank(list.torrent_root)) return true;
    const auto folder = torrent::torrent_folder_for_source(torrents_folder, info_hash_text(source));
    return !folder || !*folder || media::is_private_media(**folder);
}

}  // namespace

bool may_be_private(std::string_view source, const std::filesystem::path& torrents_folder) {
    const bool is_torrent = media::classify_media_source(source) == media::MediaSourceKind::torrent;
    // The title that mpv reports for a list is that of a film in it, and the interface may keep it.
    return media::may_play_private_media(source) ||
           media::may_lead_to_private_media(source, media::private_media()) ||
           (is_torrent && torrent_may_be_private(source, torrents_folder));
}

std::vector<std::string> sources_of_film(std::string source, const std::filesystem::path& torrents_folder) {
    std::vector<std::string> sources{std::move(source)};
    if (media::classify_media_source(sources[0]) != media::MediaSourceKind::torrent) return sources;
    const auto magnet = engine::Magnet::parse(trim(sources[0]));
    const std::string hash =
        magnet && magnet->info_hash ? magnet->info_hash->hex() : std::string(info_hash_text(sources[0]));
    if (const auto folder = torrent::torrent_folder_for_source(torrents_folder, hash); folder && *folder)
        sources.push_back(**folder);
    return sources;
}

}  // namespace qv::catalog
