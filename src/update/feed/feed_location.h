// Where this copy looks for updates, and whose signature it trusts there.
//
// A location is the address of a folder on a web server or, without "://", a folder of this machine.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/signature.h"
#include "src/home/services.h"

namespace qv::update {

// QVUI_UPDATE_FEED, or else the maker's feed. Nothing in a copy that is not installed, and in a build without
// an update server.
std::optional<std::string> update_feed_url(const home::Services& services, bool installed);

bool is_builtin_update_feed(const home::Services& services, std::string_view location);

inline bool is_web_location(std::string_view location) { return location.contains("://"); }

// The address of a file in the feed's folder.
std::string feed_file_url(std::string_view location, std::string_view file_name);

// Those in QVUI_UPDATE_KEY, or else the maker's. There may be none; no feed is accepted then.
Result<std::vector<Ed25519Key>> trusted_update_keys(const home::Services& services);

}  // namespace qv::update
