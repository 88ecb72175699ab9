// The outside services that this build talks to: their addresses and their keys. No other file holds one.
//
//     add_update_commands(commands, home::built_in_services());
//
// The values come from the CMake cache variables in cmake/services.cmake, which has checked their form. What
// needs a maker is empty unless the build was given it. A service whose address is empty does not exist: no
// request is made, no name is looked up, and whoever asks is answered at once.
//
// Code takes a Services as an argument, so that a test can hand it stand-ins on loopback.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/result.h"

namespace qv::home {

// Origins ("https://host") and bases ("https://host/path") never end in "/". Hosts are in lower case.
struct Services {
    // --- The maker's ---

    std::string update_origin;               // serves the update feed and the announcements
    std::vector<std::string> update_keys;    // Ed25519, 64 hexadecimal digits each
    std::string release_base;                // a second place to download updates from
    std::string site_origin;                 // takes feedback, and names the better source of updates
    std::string mirror_origin;               // takes feedback when the site does not
    std::vector<std::string> announce_keys;  // Ed25519, in base64
    std::string media_domain;                // an announcement's pictures lie on it or below it
    std::string plugin_index_url;
    std::vector<std::string> plugin_index_keys;    // as update_keys, and never one of those
    std::vector<std::string> catalog_proxy_hosts;  // only chooses shorter timeouts
    std::string subtitles_api_key;

    // --- Public ones ---

    std::string subtitles_base;
    std::string subtitles_domain;                  // a sign-in may move later requests to a host below it
    std::vector<std::string> dht_bootstrap_hosts;  // "host:port"
    std::string github_api_host;
    std::string github_web_host;
    std::string github_content_domain;
    std::string ytdlp_release_base;
    std::string ytdlp_asset;  // the release's program for this system
    std::string youtube_domain;
    std::string youtube_short_host;
    std::string youtube_origin;  // of its oEmbed endpoint
    std::string vimeo_domain;
    std::string vimeo_origin;     // likewise
    std::string movie_db_domain;  // of the pages that NFO files link to

    // --- What tests replace to let a stand-in pass; both fit net::HttpClientSettings ---

    // Asked wherever a download must come from a public address.
    std::function<bool(const IpAddress&)> is_public = is_public_address;
    // Empty: the usual checks.
    std::function<Result<>(ByteView certificate)> check_certificate;
};

// Those of this build. Made at the first call and never freed; any thread.
const Services& built_in_services();

}  // namespace qv::home
