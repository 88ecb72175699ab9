// How media and times are written for a renderer (UPnP AV: DIDL-Lite and "H+:MM:SS").
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qv::dlna {

struct MediaResource {
    std::string url;
    std::string mime;
    std::optional<std::string> title;
    std::uint64_t size = 0;                   // 0: unknown
    double duration = 0;                      // likewise
    std::optional<std::string> captions_url;  // SubRip
    bool converted = false;                   // made while it plays, so not seekable by bytes
};

std::string didl_lite(const MediaResource& media);

// "1:02:03", without the fraction.
std::string upnp_time(double seconds);
// Also reads "1:02:03.5" and "1:02:03.1/2". Nothing for "NOT_IMPLEMENTED" and all else.
std::optional<double> parse_upnp_time(std::string_view text);

}  // namespace qv::dlna
