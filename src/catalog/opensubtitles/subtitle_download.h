// Downloading a subtitle to where mpv finds it, beside the film, and taking that back.
//
// The service answers with a link, which must lead over https to public addresses and gets neither key nor
// token. No name from the service becomes a path, and no file is overwritten.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_record.h"
#include "src/catalog/opensubtitles/subtitle_account.h"
#include "src/media/subtitles/subtitle_cache.h"

namespace qv::catalog {

struct SavedSubtitle {
    std::string path;  // as a source (src/media/media_source.h)
    std::string sha256;
    std::optional<std::int64_t> remaining;  // downloads
    std::optional<std::string> reset_at;

    static constexpr JsonField json[] = {
        json_field<&SavedSubtitle::path>("path"),
        json_field<&SavedSubtitle::sha256>("sha256"),
        json_field<&SavedSubtitle::remaining>("remaining"),
        json_field<&SavedSubtitle::reset_at>("resetAt"),
    };
};

// Any thread; it, the account and the cache outlive its tasks.
class SubtitleDownloader {
public:
    // `cache` takes the subtitles of links and torrents, and those that a film's folder refuses, but none of
    // a private film (src/catalog/film_privacy.h, also for `torrents_folder`).
    SubtitleDownloader(const home::Services& services, SubtitleAccount& account, media::SubtitleCache& cache,
                       std::filesystem::path torrents_folder);

    // Saves a result's file as "FILM.LANGUAGE.srt". Uses up quota, so nothing is repeated after a timeout.
    // Fails before any request with "bad_file", "bad_language", or "private" for a private film that is no
    // local file, or as the disks do where the subtitle could be saved nowhere; then with "bad_answer",
    // "too_large", or as the account's calls do.
    net::Task<Result<SavedSubtitle>> download(double file, std::string video, std::string language) const;

private:
    net::Task<Result<Bytes>> fetch_link(std::string link) const;

    SubtitleAccount& account_;
    std::function<bool(const IpAddress&)> is_public_;
    ServiceClient client_;
    media::SubtitleCache& cache_;
    std::filesystem::path torrents_folder_;
};

// Deletes a plain ".srt" file that still has this SHA-256. False for everything else. Fails, and deletes
// nothing, when the disk does not answer. Blocks on the disk.
Result<bool> delete_downloaded_subtitle(const std::string& source, const std::string& sha256_digits);

}  // namespace qv::catalog
