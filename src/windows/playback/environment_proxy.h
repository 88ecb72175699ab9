// Keeps mpv from asking the proxy that `http_proxy` names for the player's own torrent streams, which no
// proxy can reach.
//
// `no_proxy` would be simpler, but FFmpeg obeys it also against mpv's "http-proxy", so a plugin's film could
// be led past its gate to this machine. For the same reason nothing is changed while "http-proxy" is set.
#pragma once

#include <cstdint>
#include <string_view>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// The `reply_userdata` of the hook below. Its event is answered with `bypass_proxy_for_torrent` for the
// property "path", then mpv_hook_continue.
inline constexpr std::uint64_t environment_proxy_hook = ~std::uint64_t{0} - 1;

// Has the core report each film before it opens it. Does nothing without such a proxy.
void add_environment_proxy_hook(const Mpv& mpv);

// Does nothing unless `address` is a torrent stream. Holds until the present film ends.
void bypass_proxy_for_torrent(const Mpv& mpv, std::string_view address);

}  // namespace qv::windows
