// Finding a plugin's package among the releases of a GitHub repository.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "src/plugins/index/fetcher.h"

namespace qv::plugins {

struct ReleaseFile {
    std::string address;
    std::uint64_t size = 0;
    std::optional<std::string> digest;  // the SHA-256 of the file itself
};

// `repository` is "owner/name". The newest stable release with a package wins, then the newest pre-release;
// never a draft.
net::Task<FetchResult<ReleaseFile>> lookup_github_release(std::shared_ptr<Fetcher> fetcher,
                                                          std::string repository);

// Keeps the download of a release's file on GitHub's hosts.
FetchResult<> check_github_file_url(const home::Services& services, const Url& url);

}  // namespace qv::plugins
