#include "src/windows/playback/environment_proxy.h"

#include "platform/environment.h"
#include "platform/log.h"
#include "src/media/media_source.h"

namespace qv::windows {

namespace {

bool environment_names_proxy() { return !platform::environment_bytes("http_proxy").value_or("").empty(); }

}  // namespace

void bypass_proxy_for_torrent(const Mpv& mpv, std::string_view address) {
    if (media::classify_media_source(address) != media::MediaSourceKind::torrent) return;
    if (!environment_names_proxy() || mpv.text("http-proxy") != "") return;
    const int code =
        mpv.command({"change-list", "file-local-options/stream-lavf-o", "append", "http_proxy="});
    if (code < 0)
        platform::log_warn("mpv", "torrents are not kept from the proxy: {}", mpv.lib().error_text(code));
}

}  // namespace qv::windows
