// Opens a preview core beside playback: with playback's network settings for a link, and without keeping a
// hardware decoder that it has taken away from playback.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "src/windows/preview/core_closer.h"
#include "src/windows/preview/preview_core.h"

namespace qv::windows {

// What a request fails with when playback has gone on to something else.
Error another_file();

// The stream that playback has opened for a link, which may be that of a web page.
Result<std::string> playback_stream_url(const Mpv& playback, const std::string& link);

struct PreviewOpening {
    std::shared_ptr<const LibMpv> lib;
    std::string source;
    std::optional<std::string> stream;  // of a link
    PreviewCoreOptions options;
    std::string playback_hwdec;
    PreviewCoreLinks links;
};

struct OpenedPreview {
    Result<std::shared_ptr<PreviewCore>> core;  // with its first frame
    bool playback_lost_decoder = false;         // it was given back; further cores must decode in software
};

// Blocks, 15 s at most for each core, or until `links.cancel`. Every core belongs to `closer`, also one that
// fails; the caller holds one of its slots meanwhile.
OpenedPreview open_preview_with_hwdec(const Mpv& playback, CoreCloser& closer, PreviewOpening opening);

}  // namespace qv::windows
