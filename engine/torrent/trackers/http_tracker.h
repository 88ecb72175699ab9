// Announces to a tracker over HTTP (BEP 3), with compact peer lists (BEP 23) and IPv6 peers (BEP 7).
#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "base/url.h"
#include "engine/torrent/trackers/announce.h"
#include "net/http_client.h"
#include "net/task.h"

namespace qv::engine {

// A query that the tracker's own URL has, such as a passkey, follows the parameters of the announce.
Result<Url> http_announce_url(const Url& tracker, const AnnounceRequest& request);

// A tracker's "failure reason" is an error. Peers that are given by host name are left out.
Result<AnnounceResponse> parse_http_announce_response(ByteView body);

// Gives up after 30 seconds. Errors never hold the URL.
net::Task<Result<AnnounceResponse>> announce_over_http(net::HttpClient client, Url tracker,
                                                       AnnounceRequest request);

}  // namespace qv::engine
