#include "net/curl_loop.h"

#include <curl/curl.h>
#include <openssl/ssl.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstring>
#include <functional>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "net/socket.h"
#include "net/sync.h"

namespace qv::net {

namespace {

constexpr std::size_t receive_size = 128 * 1024;  // taken from a socket at once
// With so much of a body waiting for its reader the server is held back. What has been received by then still
// comes, up to twice as much.
constexpr std::size_t inbox_limit = receive_size;

// Runs jobs and all sockets of all clients, one after the other, on one thread that sleeps in between.
class CurlThread {
public:
    static CurlThread& shared() {
        static auto& thread = *new CurlThread;
        return thread;
    }

    void post(std::move_only_function<void()> job);

    // The rest is for the thread itself.
    void add(CurlPool* pool) { pools_.push_back(pool); }
    void remove(CurlPool* pool);
    void watch(int socket, int what, CurlPool* pool);

private:
    CurlThread();
    void run();

    const int epoll_ = epoll_create1(EPOLL_CLOEXEC);
    const int wake_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::vector<CurlPool*> pools_;
    std::unordered_map<int, CurlPool*> sockets_;

    std::mutex mutex_;  // guards jobs_
    std::vector<std::move_only_function<void()>> jobs_;
};

template <class Value>
void set(CURL* easy, CURLoption option, Value value) {
    curl_easy_setopt(easy, option, value);
}

}  // namespace

// --- One transfer ---------------------------------------------------------------------------------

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
        bool full = false;  // the transfer is held back until the bytes are taken
        bool ended = false;
        std::optional<HttpError> error;

        Notify changed;
    };
    Inbox inbox;

    // --- For the curl thread.
    void start(CURLM* multi);
    void go_on();
    void end(CURLM* multi);
    void finish(CURLM* multi, CURLcode code);
    CURL* easy() const { return easy_; }

    // Tells the task of new bytes; called after each event, however many pieces that brought.
    void tell_news() {
        if (std::exchange(news_, false)) inbox.changed.notify_one();
    }

    // When the transfer has waited long enough, if nothing happens before.
    Clock::time_point deadline() const;

private:
    bool read_header(std::string_view line);
    std::size_t read_body(std::string_view bytes);
    int open_socket(const curl_sockaddr& address);
    bool check_certificate(X509_STORE_CTX* chain);
    HttpError describe(CURLcode code) const;

    const std::shared_ptr<CurlPool> pool_;
    TransferRequest request_;

    CURL* easy_ = nullptr;
    curl_slist* header_lines_ = nullptr;
    TransferHead head_;  // while it arrives
    bool head_done_ = false;
    bool connected_ = false;  // the request is being sent, or was
    bool held_back_ = false;
    bool news_ = false;
    bool address_refused_ = false;
    bool address_allowed_ = false;
    std::uint64_t received_ = 0;
    curl_off_t sent_ = 0;
    Clock::time_point last_byte_;
    std::optional<Error> cause_;  // known better here than by libcurl
};

// --- The transfers of one client ------------------------------------------------------------------

class CurlPool {
public:
    explicit CurlPool(HttpClientSettings given) : settings(std::move(given)) {}
    ~CurlPool();

    const HttpClientSettings settings;

    void start(std::shared_ptr<CurlTransfer> transfer);
    void end(const std::shared_ptr<CurlTransfer>& transfer);
    void on_socket(int socket, int what);
    // Does what is due and says when to come back.
    Clock::time_point tick(Clock::time_point now);

private:
    void collect_finished();

    CURLM* multi_ = nullptr;
    Clock::time_point timer_ = never;  // when libcurl wants to be called
    std::vector<std::shared_ptr<CurlTransfer>> transfers_;
};

std::shared_ptr<CurlPool> make_curl_pool(HttpClientSettings settings) {
    return {new CurlPool(std::move(settings)),
            [](CurlPool* pool) { CurlThread::shared().post([pool] { delete pool; }); }};
}

const HttpClientSettings& settings_of(const CurlPool& pool) { return pool.settings; }

CurlPool::~CurlPool() {
    if (!multi_) return;
    curl_multi_cleanup(multi_);
    CurlThread::shared().remove(this);
}

void CurlPool::start(std::shared_ptr<CurlTransfer> transfer) {
    if (!multi_) {
        multi_ = curl_multi_init();
        curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
        curl_multi_setopt(
            multi_, CURLMOPT_SOCKETFUNCTION, +[](CURL*, curl_socket_t socket, int what, void* self, void*) {
                CurlThread::shared().watch(socket, what, static_cast<CurlPool*>(self));
                return 0;
            });
        curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
        curl_multi_setopt(
            multi_, CURLMOPT_TIMERFUNCTION, +[](CURLM*, long ms, void* self) {
                static_cast<CurlPool*>(self)->timer_ =
                    ms < 0 ? never : Clock::now() + std::chrono::milliseconds(ms);
                return 0;
            });
        CurlThread::shared().add(this);
    }
    transfers_.push_back(transfer);
    transfer->start(multi_);
}

void CurlPool::end(const std::shared_ptr<CurlTransfer>& transfer) {
    if (std::erase(transfers_, transfer) > 0) transfer->end(multi_);
}

void CurlPool::on_socket(int socket, int what) {
    int running = 0;
    curl_multi_socket_action(multi_, socket, what, &running);
}

Clock::time_point CurlPool::tick(Clock::time_point now) {
    if (timer_ <= now) {
        timer_ = never;
        on_socket(CURL_SOCKET_TIMEOUT, 0);
    }
    collect_finished();

    const auto late = std::ranges::partition(transfers_, [&](const auto& t) { return t->deadline() > now; });
    const std::vector<std::shared_ptr<CurlTransfer>> ended(late.begin(), late.end());
    transfers_.erase(late.begin(), late.end());
    for (const auto& transfer : ended) transfer->finish(multi_, CURLE_OPERATION_TIMEDOUT);

    Clock::time_point next = timer_;
    for (const auto& transfer : transfers_) {
        transfer->tell_news();
        next = std::min(next, transfer->deadline());
    }
    return next;
}

void CurlPool::collect_finished() {
    int left = 0;
    while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
        if (message->msg != CURLMSG_DONE) continue;
        CURLcode code = message->data.result;
        auto found = std::ranges::find(transfers_, message->easy_handle, &CurlTransfer::easy);
        if (found == transfers_.end()) continue;
        auto transfer = *found;
        transfers_.erase(found);
        transfer->finish(multi_, code);
    }
}

// --- The thread -----------------------------------------------------------------------------------

namespace {

CurlThread::CurlThread() {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    epoll_event event{.events = EPOLLIN, .data = {.fd = wake_}};
    epoll_ctl(epoll_, EPOLL_CTL_ADD, wake_, &event);

    // The thread, and those that libcurl starts from it to look names up, take no signals. Above all not
    // SIGPIPE, which OpenSSL raises when a server has left.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    std::thread thread([this] { run(); });
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    pthread_setname_np(thread.native_handle(), "qv-http");
    thread.detach();
}

void CurlThread::post(std::move_only_function<void()> job) {
    {
        std::lock_guard lock(mutex_);
        jobs_.push_back(std::move(job));
        if (jobs_.size() > 1) return;  // the thread has been woken already
    }
    eventfd_write(wake_, 1);
}

void CurlThread::remove(CurlPool* pool) {
    std::erase(pools_, pool);
    std::erase_if(sockets_, [&](const auto& entry) { return entry.second == pool; });
}

void CurlThread::watch(int socket, int what, CurlPool* pool) {
    if (what == CURL_POLL_REMOVE) {
        epoll_ctl(epoll_, EPOLL_CTL_DEL, socket, nullptr);
        sockets_.erase(socket);
        return;
    }
    epoll_event event{.events = 0, .data = {.fd = socket}};
    if (what & CURL_POLL_IN) event.events |= EPOLLIN;
    if (what & CURL_POLL_OUT) event.events |= EPOLLOUT;
    bool known = !sockets_.insert_or_assign(socket, pool).second;
    if (!known || epoll_ctl(epoll_, EPOLL_CTL_MOD, socket, &event) != 0)
        epoll_ctl(epoll_, EPOLL_CTL_ADD, socket, &event);
}

void CurlThread::run() {
    std::array<epoll_event, 64> events;
    Clock::time_point next = never;
    while (true) {
        int wait = -1;
        if (next != never) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now()).count();
            wait = static_cast<int>(std::clamp<std::int64_t>(left, 0, 1 << 30));
        }
        const int count = epoll_wait(epoll_, events.data(), events.size(), wait);
        for (int i = 0; i < count; ++i) {
            const epoll_event& event = events[static_cast<std::size_t>(i)];
            if (event.data.fd == wake_) {
                eventfd_t wakes;
                eventfd_read(wake_, &wakes);
                continue;
            }
            auto pool = sockets_.find(event.data.fd);
            if (pool == sockets_.end()) continue;
            int what = 0;
            if (event.events & EPOLLIN) what |= CURL_CSELECT_IN;
            if (event.events & EPOLLOUT) what |= CURL_CSELECT_OUT;
            if (event.events & (EPOLLERR | EPOLLHUP)) what |= CURL_CSELECT_ERR;
            pool->second->on_socket(event.data.fd, what);
        }

        std::vector<std::move_only_function<void()>> jobs;
        {
            std::lock_guard lock(mutex_);
            jobs.swap(jobs_);
        }
        for (auto& job : jobs) job();

        next = never;
        const auto now = Clock::now();
        for (CurlPool* pool : pools_) next = std::min(next, pool->tick(now));
    }
}

}  // namespace

// --- A transfer on the curl thread ----------------------------------------------------------------

void CurlTransfer::start(CURLM* multi) {
    const HttpClientSettings& settings = pool_->settings;
    last_byte_ = Clock::now();
    easy_ = curl_easy_init();

    set(easy_, CURLOPT_URL, request_.url.c_str());
    set(easy_, CURLOPT_PROTOCOLS_STR, "http,https");
    set(easy_, CURLOPT_PATH_AS_IS, 1L);
    // Over HTTP/2 a response that is held back would still fill megabytes of memory.
    set(easy_, CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(easy_, CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
    set(easy_, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(easy_, CURLOPT_NOSIGNAL, 1L);
    set(easy_, CURLOPT_BUFFERSIZE, long{receive_size});
    // Without this, ending a request whose name is still being looked up would stop the whole thread until
    // the system's resolver gives up.
    set(easy_, CURLOPT_QUICK_EXIT, 1L);
    if (!settings.user_agent.empty()) set(easy_, CURLOPT_USERAGENT, settings.user_agent.c_str());
    if (settings.connect_timeout)
        set(easy_, CURLOPT_CONNECTTIMEOUT_MS, std::max(1L, long{settings.connect_timeout->count()}));
    // An unset proxy would be taken from the environment.
    if (settings.proxy != http_system_proxy) set(easy_, CURLOPT_PROXY, settings.proxy.c_str());
    if (settings.local_address)
        set(easy_, CURLOPT_INTERFACE, ("host!" + settings.local_address->text()).c_str());

    // The method and the body.
    if (!request_.body.empty() || request_.method == "POST") {
        set(easy_, CURLOPT_POST, 1L);
        set(easy_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
        set(easy_, CURLOPT_POSTFIELDS, request_.body.data());
        set(easy_, CURLOPT_NOPROGRESS, 0L);
        set(easy_, CURLOPT_XFERINFODATA, this);
        set(
            easy_, CURLOPT_XFERINFOFUNCTION,
            +[](void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t sent) {
                auto& transfer = *static_cast<CurlTransfer*>(self);
                if (std::exchange(transfer.sent_, sent) != sent) transfer.last_byte_ = Clock::now();
                return 0;
            });
        // libcurl would name a type of its own, and ask for leave before it sends a long body.
        if (!request_.headers.find("content-type"))
            header_lines_ = curl_slist_append(header_lines_, "Content-Type:");
        header_lines_ = curl_slist_append(header_lines_, "Expect:");
    }
    if (request_.method == "HEAD") {
        set(easy_, CURLOPT_NOBODY, 1L);
    } else {
        set(easy_, CURLOPT_CUSTOMREQUEST, request_.method.c_str());
    }
    for (const auto& [name, value] : request_.headers) {
        std::string line = value.empty() ? name + ";" : name + ": " + value;
        header_lines_ = curl_slist_append(header_lines_, line.c_str());
    }
    set(easy_, CURLOPT_HTTPHEADER, header_lines_);

    set(easy_, CURLOPT_HEADERDATA, this);
    set(
        easy_, CURLOPT_HEADERFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
            return static_cast<CurlTransfer*>(self)->read_header({data, size}) ? size : 0;
        });
    set(easy_, CURLOPT_WRITEDATA, this);
    set(
        easy_, CURLOPT_WRITEFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
            return static_cast<CurlTransfer*>(self)->read_body({data, size});
        });
    set(easy_, CURLOPT_PREREQDATA, this);
    set(
        easy_, CURLOPT_PREREQFUNCTION, +[](void* self, char*, char*, int, int) {
            static_cast<CurlTransfer*>(self)->connected_ = true;
            return CURL_PREREQFUNC_OK;
        });
    set(easy_, CURLOPT_OPENSOCKETDATA, this);
    set(
        easy_, CURLOPT_OPENSOCKETFUNCTION, +[](void* self, curlsocktype, curl_sockaddr* address) {
            return static_cast<CurlTransfer*>(self)->open_socket(*address);
        });
    if (settings.check_certificate) {
        set(easy_, CURLOPT_SSL_VERIFYHOST, 0L);
        set(easy_, CURLOPT_SSL_CTX_DATA, this);
        set(
            easy_, CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* context, void* self) {
                auto check = +[](X509_STORE_CTX* chain, void* transfer) {
                    return static_cast<CurlTransfer*>(transfer)->check_certificate(chain) ? 1 : 0;
                };
                auto* tls = static_cast<SSL_CTX*>(context);
                SSL_CTX_set_cert_verify_callback(tls, check, self);
                // The connection may outlive this transfer, and must not ask it again then.
                SSL_CTX_set_options(tls, SSL_OP_NO_RENEGOTIATION);
                return CURLE_OK;
            });
    }
    curl_multi_add_handle(multi, easy_);
}

void CurlTransfer::go_on() {
    if (!easy_ || !held_back_) return;
    held_back_ = false;
    last_byte_ = Clock::now();
    curl_easy_pause(easy_, CURLPAUSE_CONT);
}

void CurlTransfer::end(CURLM* multi) {
    curl_multi_remove_handle(multi, easy_);
    curl_easy_cleanup(easy_);
    curl_slist_free_all(header_lines_);
    easy_ = nullptr;
}

void CurlTransfer::finish(CURLM* multi, CURLcode code) {
    std::optional<HttpError> error;
    if (code != CURLE_OK) error = describe(code);
    end(multi);
    {
        std::lock_guard lock(inbox.mutex);
        inbox.ended = true;
        inbox.error = std::move(error);
    }
    inbox.changed.notify_one();
}

Clock::time_point CurlTransfer::deadline() const {
    const auto& idle = pool_->settings.idle_timeout;
    if (!idle || held_back_) return request_.deadline;
    return std::min(request_.deadline, last_byte_ + *idle);
}

bool CurlTransfer::read_header(std::string_view line) {
    last_byte_ = Clock::now();
    if (head_done_) return true;  // lines behind a chunked body
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);

    if (line.starts_with("HTTP/")) {  // an interim response may have come before
        head_ = {};
        std::size_t blank = line.find(' ');
        if (blank != line.npos) head_.status = parse_number<int>(line.substr(blank + 1, 3)).value_or(0);
        return true;
    }
    if (!line.empty()) {
        std::size_t colon = line.find(':');
        if (colon == line.npos) return true;
        std::string_view value = line.substr(colon + 1);
        value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
        value = value.substr(0, value.find_last_not_of(" \t") + 1);
        head_.headers.add(std::string(line.substr(0, colon)), std::string(value));
        return true;
    }
    if (head_.status < 200 && head_.status != 101) return true;

    head_done_ = true;
    if (!head_.headers.find("transfer-encoding"))
        head_.length = parse_number<std::uint64_t>(head_.headers.find("content-length").value_or(""));
    bool too_large = request_.method != "HEAD" && head_.length.value_or(0) > request_.body_limit.value_or(-1);
    if (too_large) cause_ = Error("the body is too large", ErrorKind::too_large);
    {
        std::lock_guard lock(inbox.mutex);
        inbox.head = std::move(head_);
    }
    inbox.changed.notify_one();
    return !too_large;
}

std::size_t CurlTransfer::read_body(std::string_view bytes) {
    last_byte_ = Clock::now();
    if (bytes.size() > request_.body_limit.value_or(-1) - received_) {
        cause_ = Error("the body is too large", ErrorKind::too_large);
        return 0;
    }
    bool full = false;
    {
        std::lock_guard lock(inbox.mutex);
        if (inbox.bytes.empty()) inbox.bytes.reserve(receive_size);
        inbox.bytes.insert(inbox.bytes.end(), bytes.begin(), bytes.end());
        full = inbox.bytes.size() >= inbox_limit;
        if (full) inbox.full = true;
    }
    // From here until go_on(), also when the reader has emptied the inbox already.
    if (full && !std::exchange(held_back_, true)) curl_easy_pause(easy_, CURLPAUSE_RECV);
    received_ += bytes.size();
    news_ = true;
    return bytes.size();
}

int CurlTransfer::open_socket(const curl_sockaddr& address) {
    if (const auto& allow = pool_->settings.allow_address) {
        SocketAddress to;
        std::memcpy(to.get(), &address.addr, std::min<std::size_t>(address.addrlen, to.size));
        if (!allow(to.endpoint().address)) {
            address_refused_ = true;
            return CURL_SOCKET_BAD;
        }
    }
    address_allowed_ = true;
    return socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
}

bool CurlTransfer::check_certificate(X509_STORE_CTX* chain) {
    unsigned char* der = nullptr;
    int size = i2d_X509(X509_STORE_CTX_get0_cert(chain), &der);
    if (size < 0) return false;
    auto verdict = pool_->settings.check_certificate(ByteView(der, static_cast<std::size_t>(size)));
    OPENSSL_free(der);
    if (!verdict) cause_ = verdict.error();
    X509_STORE_CTX_set_error(chain, verdict ? X509_V_OK : X509_V_ERR_CERT_REJECTED);
    return verdict.has_value();
}

HttpError CurlTransfer::describe(CURLcode code) const {
    auto kind = ErrorKind::other;
    std::string text = curl_easy_strerror(code);
    switch (code) {
        case CURLE_OPERATION_TIMEDOUT: kind = ErrorKind::timed_out; break;
        case CURLE_COULDNT_RESOLVE_HOST: kind = ErrorKind::not_found; break;
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE: kind = ErrorKind::unexpected_end; break;
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR: kind = ErrorKind::closed; break;
        case CURLE_COULDNT_CONNECT:
            if (address_refused_ && !address_allowed_) {
                kind = ErrorKind::access_denied;
                text = "the server's address is not allowed";
            } else if (long reason = 0; curl_easy_getinfo(easy_, CURLINFO_OS_ERRNO, &reason), reason != 0) {
                text += ": " + Error::from_system(static_cast<int>(reason)).text();
            }
            break;
        default: break;
    }
    Error cause = cause_.value_or(Error(std::move(text), kind));
    return {cause.with_context(head_done_ ? "request or response body error" : "error sending request"),
            connected_};
}

// --- A transfer as its task sees it ---------------------------------------------------------------

std::shared_ptr<CurlTransfer> start_transfer(std::shared_ptr<CurlPool> pool, TransferRequest request) {
    auto transfer = std::make_shared<CurlTransfer>(std::move(pool), std::move(request));
    CurlThread::shared().post([transfer] { transfer->pool()->start(transfer); });
    return transfer;
}

void end_transfer(std::shared_ptr<CurlTransfer> transfer) {
    CurlThread::shared().post([transfer = std::move(transfer)] { transfer->pool()->end(transfer); });
}

Task<HttpResult<TransferHead>> transfer_head(std::shared_ptr<CurlTransfer> transfer) {
    auto& inbox = transfer->inbox;
    while (true) {
        {
            std::lock_guard lock(inbox.mutex);
            if (inbox.head) co_return std::move(*inbox.head);
            if (inbox.error) co_return std::unexpected(*inbox.error);
        }
        co_await inbox.changed.wait();
    }
}

Task<HttpResult<Bytes>> transfer_bytes(std::shared_ptr<CurlTransfer> transfer) {
    auto& inbox = transfer->inbox;
    while (true) {
        Bytes bytes;
        bool held_back = false;
        {
            std::lock_guard lock(inbox.mutex);
            bytes.swap(inbox.bytes);
            held_back = std::exchange(inbox.full, false);
            if (bytes.empty() && inbox.error) co_return std::unexpected(*inbox.error);
            if (bytes.empty() && inbox.ended) co_return Bytes{};
        }
        if (held_back) CurlThread::shared().post([transfer] { transfer->go_on(); });
        if (!bytes.empty()) co_return bytes;
        co_await inbox.changed.wait();
    }
}

}  // namespace qv::net
