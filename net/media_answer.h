// The answer to a player or a DLNA renderer that reads a film by byte ranges (RFC 9110, section 14).
//
//     const RangeChoice part = choose_range(request.headers.text("range"), size);
//     HttpAnswer answer = media_range_answer(part, "video/mp4");
//     if (part.length > 0) answer.body = HttpFile{file, part.first, part.length};
#pragma once

#include <string_view>

#include "net/http.h"
#include "net/http_server.h"

namespace qv::net {

// Seekable by bytes, not converted, streamed.
inline constexpr std::string_view dlna_content_features =
    "DLNA.ORG_OP=01;DLNA.ORG_CI=0;DLNA.ORG_FLAGS=01700000000000000000000000000000";

// The status and the headers, "content-length" among them, so that it answers a HEAD request as it is. A 416
// has only its "content-range".
HttpAnswer media_range_answer(const RangeChoice& part, std::string_view content_type);

}  // namespace qv::net
