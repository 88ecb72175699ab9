// One package from one address into a file, resumed with range requests (RFC 9110, section 14) after a broken
// connection and after the program's end.
//
// While the file is unfinished, "FILE.resume" names the digest and size that it is meant to have; a file that
// was begun for another entry is not continued. A success leaves the file alone, checked against its entry. A
// file that does not match, or that the server made start over too often, is deleted. Every other failure
// leaves both for the next time.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "net/http_client.h"
#include "platform/updater/release_feed.h"

namespace qv::update {

struct DownloadOptions {
    // After a failed attempt. It doubles with each further one that adds no bytes, up to 16 times as long.
    std::chrono::milliseconds retry_pause{1000};
    // For all attempts and pauses together.
    std::optional<std::chrono::duration<double>> deadline;
    std::uint32_t max_attempts = 5;   // failed ones in a row; one that adds bytes begins a new row
    std::uint32_t max_failures = 20;  // in all
};

struct DownloadFailure {
    std::string message;
    bool resumable = false;  // it ran into a limit of the options; more time might have helped
};
using DownloadResult = std::expected<void, DownloadFailure>;

struct FileDownload {
    const net::HttpClient& client;
    const platform::UpdatePackage& package;
    std::filesystem::path file;
    std::function<void(std::uint64_t bytes_in_file)> progress;
};

// Blocks, and writes the file on the calling thread, which is none of the runtime's workers.
DownloadResult download_update_asset(const FileDownload& download, const std::string& address,
                                     const DownloadOptions& options);

// Deletes an unfinished download, if there is one.
void remove_partial_download(const std::filesystem::path& file);

// The first byte of a Content-Range header: 100 for "bytes 100-199/200".
std::optional<std::uint64_t> content_range_start(std::string_view header);

}  // namespace qv::update
