// One transfer: libcurl's options for it, what it receives, and the inbox from which a task takes that. Only
// curl_loop.cpp uses this.
#pragma once

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

#include "net/curl_loop.h"
#include "net/sync.h"

namespace qv::net {

class CurlTransfer {
public:
    CurlTransfer(std::shared_ptr<CurlPool> pool, TransferRequest request)
        : pool_(std::move(pool)), request_(std::move(request)) {}

    const std::shared_ptr<CurlPool>& pool() const { return pool_; }

    // --- For the task: what has arrived and was not taken yet.
    struct Inbox {
        std::mutex mutex;  // guards everything but `changed`
        std::optional<TransferHead> head;
        Bytes bytes;
        bool full = false;  // the transfer is paused until the bytes are taken
        bool ended = false;
        std::optional<HttpError> error;

        Notify changed;
    };
    Inbox inbox;

    // --- For the curl thread.
    void start(CURLM* multi);
    [[nodiscard]] CURLcode resume();
    void end(CURLM* multi);
    void finish(CURLM* multi, CURLcode code);
    CURL* easy() const { return easy_; }

    // Wakes the task for new bytes; called after each event, however many pieces that brought.
    void notify_reader() {
        if (std::exchange(has_new_bytes_, false)) inbox.changed.notify_one();
    }

    // When the transfer has waited long enough, if nothing happens before.
    Clock::time_point deadline() const;

private:
    void set_request();  // the method, the headers and the body
    void set_callbacks();
    bool read_header(std::string_view line);
    bool end_head();
    std::size_t read_body(std::string_view bytes);
    int open_socket(const curl_sockaddr& address);
    void configure_tls(SSL_CTX* context);
    bool check_certificate(X509_STORE_CTX* chain);
    HttpError describe(CURLcode code) const;

    const std::shared_ptr<CurlPool> pool_;
    TransferRequest request_;

    CURL* easy_ = nullptr;
    curl_slist* header_lines_ = nullptr;
    TransferHead head_;  // while it arrives
    bool head_done_ = false;
    bool connected_ = false;  // the request is being sent, or was
    bool paused_ = false;
    bool has_new_bytes_ = false;
    bool address_refused_ = false;
    bool address_allowed_ = false;
    std::size_t header_bytes_ = 0;  // of the head, then of the trailers
    std::uint64_t received_ = 0;
    curl_off_t sent_ = 0;
    Clock::time_point last_byte_;
    std::optional<Error> cause_;  // known better here than by libcurl
};

}  // namespace qv::net
