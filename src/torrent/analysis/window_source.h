// The downloaded windows of a torrent's file as a source of audio fingerprints.
#pragma once

#include "src/media/intro/fingerprint_source.h"
#include "src/torrent/analysis/analysis_windows.h"

namespace qv::torrent {

// A read outside the windows fails, for the holes there would pass for data, and no fingerprint comes of it.
media::FingerprintSource torrent_part_source(const WindowFile& file);

}  // namespace qv::torrent
