// The thread that runs libcurl, and one transfer on it as a task sees it: a single request and its
// response, without redirects. Only the HTTP client uses this.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "net/http_client.h"
#include "net/task.h"
#include "net/timer.h"

namespace qv::net {

// What the transfers of one client share: its settings and, on the curl thread, its open connections. Two
// clients never share a connection, since the rules of one say nothing about those of the other.
std::shared_ptr<CurlPool> make_curl_pool(HttpClientSettings settings);
const HttpClientSettings& settings_of(const CurlPool& pool);

constexpr Clock::time_point never = Clock::time_point::max();

struct TransferRequest {
    std::string url;
    std::string method;
    HttpHeaders headers;
    std::string body;
    Clock::time_point deadline = never;
    std::optional<std::uint64_t> body_limit;
};

struct TransferHead {
    int status = 0;
    HttpHeaders headers;
    std::optional<std::uint64_t> length;
};

// Fails when the thread is not running yet and cannot be started; the next call tries again.
Result<std::shared_ptr<CurlTransfer>> start_transfer(std::shared_ptr<CurlPool> pool, TransferRequest request);
// One task at a time may wait for one of these.
Task<HttpResult<TransferHead>> transfer_head(std::shared_ptr<CurlTransfer> transfer);
Task<HttpResult<Bytes>> transfer_bytes(std::shared_ptr<CurlTransfer> transfer);
// Ends a transfer, soon and without an error. Harmless when it has ended already.
void end_transfer(std::shared_ptr<CurlTransfer> transfer);

}  // namespace qv::net
