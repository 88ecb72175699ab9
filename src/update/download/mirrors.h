// One package from whichever of its addresses delivers it. They share one unfinished file, so each goes on
// where the one before has stopped.
#pragma once

#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "src/home/services.h"
#include "src/update/download/file_download.h"
#include "src/update/feed/source_hint.h"

namespace qv::update {

// In the order in which to try them: beside the feed and, for the maker's own feed, among the releases on
// GitHub, which come first unless the hint says otherwise.
std::vector<std::string> package_addresses(const home::Services& services, std::string_view location,
                                           const platform::UpdatePackage& package,
                                           std::optional<UpdateHost> hint);

Result<net::HttpClient> make_download_client(const home::Services& services);

// An address that is not the last gets few attempts, and a minute plus the time that the file takes at
// 128 KiB/s. When that was all it lacked and the last address fails, the first gets another turn without
// those limits. Blocks. There is at least one address.
Result<> download_from_any(const FileDownload& download, std::span<const std::string> addresses,
                           std::chrono::milliseconds retry_pause);

}  // namespace qv::update
