// Keeps mpv from asking the proxy that `http_proxy` names for the player's own torrent streams, which no
// proxy can reach.
//
// `no_proxy` would be simpler, but FFmpeg obeys it also against mpv's "http-proxy", so a plugin's film could
// be led past its gate to this machine. For the same reason nothing is changed while "http-proxy" is set.
#pragma once

#include <string_view>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// To be called before mpv opens `address`. Does nothing unless that is a torrent stream and there is such a
// proxy. Holds until the present film ends.
void bypass_proxy_for_torrent(const Mpv& mpv, std::string_view address);

}  // namespace qv::windows
