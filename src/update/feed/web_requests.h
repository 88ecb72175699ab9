// What the requests for updates have in common.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"
#include "net/http_client.h"
#include "src/home/services.h"

namespace qv::update {

// Through the system's proxy, following redirects, without a user agent and without timeouts.
net::HttpClientSettings update_client_settings(const home::Services& services);

// "Quorvane2/2.0.0-dev"
std::string update_user_agent();

// "404 Not Found"
std::string status_text(int status);

// The whole body of a GET request; a status of 400 or above is a failure. Blocks, so not for a task. When the
// window closes, it fails at once.
Result<std::string> fetch_small_file(net::HttpClientSettings settings, std::string_view url,
                                     std::uint64_t max_bytes, std::chrono::milliseconds timeout);

}  // namespace qv::update
