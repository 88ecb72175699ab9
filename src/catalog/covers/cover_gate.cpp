#include "src/catalog/covers/cover_gate.h"

#include "src/catalog/film_privacy.h"
#include "src/media/media_source.h"

namespace qv::catalog {

Result<> CoverGate::check_cover_source(std::string_view source) const {
    using media::MediaSourceKind;
    if (!covers_allowed_) return fail("cover_off");
    const MediaSourceKind kind = media::classify_media_source(source);
    if (kind != MediaSourceKind::local && kind != MediaSourceKind::torrent) return fail("cover_source");
    if (may_be_private(source, torrents_folder_)) return fail("cover_private");
    return {};
}

}  // namespace qv::catalog
