#include "net/curl_loop.h"

#include <curl/curl.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <functional>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "net/curl_transfer.h"
#include "net/libcurl.h"
#include "platform/descriptor.h"
#include "platform/threads.h"

namespace qv::net {

namespace {

// Runs jobs and all sockets of all clients, one after the other, on one thread that waits in epoll in
// between.
class CurlThread {
public:
    static CurlThread& shared() {
        static auto& thread = *new CurlThread;
        return thread;
    }

    // Does nothing when it runs already.
    Result<> start();
    bool is_running() const { return running_; }

    // Only once it runs.
    void post(std::move_only_function<void()> job);

    // The rest is for the thread itself.
    void add(CurlPool* pool) { pools_.push_back(pool); }
    void remove(CurlPool* pool);
    void watch(int socket, int what, CurlPool* pool);

private:
    void run();

    std::atomic<bool> running_ = false;
    platform::Descriptor epoll_fd_;
    platform::Descriptor wake_fd_;
    std::vector<CurlPool*> pools_;
    std::unordered_map<int, CurlPool*> sockets_;

    std::mutex mutex_;  // guards jobs_ and the start
    std::vector<std::move_only_function<void()>> jobs_;
};

}  // namespace

// --- The transfers of one client ------------------------------------------------------------------

class CurlPool {
public:
    explicit CurlPool(HttpClientSettings client_settings) : settings(std::move(client_settings)) {}
    ~CurlPool();

    const HttpClientSettings settings;

    void start(std::shared_ptr<CurlTransfer> transfer);
    void resume(const std::shared_ptr<CurlTransfer>& transfer);
    void end(const std::shared_ptr<CurlTransfer>& transfer);
    void on_socket(int socket, int what);
    // Does what is due and returns when to be called again.
    Clock::time_point tick(Clock::time_point now);

private:
    void collect_finished();

    CURLM* multi_ = nullptr;
    Clock::time_point timer_ = never;  // when libcurl wants to be called
    std::vector<std::shared_ptr<CurlTransfer>> transfers_;
};

std::shared_ptr<CurlPool> make_curl_pool(HttpClientSettings settings) {
    const auto destroy = [](CurlPool* pool) {
        if (CurlThread::shared().is_running()) {
            CurlThread::shared().post([pool] { delete pool; });
        } else {
            delete pool;  // it never had a transfer
        }
    };
    return {new CurlPool(std::move(settings)), destroy};
}

const HttpClientSettings& settings_of(const CurlPool& pool) { return pool.settings; }

CurlPool::~CurlPool() {
    if (!multi_) return;
    libcurl().multi_cleanup(multi_);
    CurlThread::shared().remove(this);
}

void CurlPool::start(std::shared_ptr<CurlTransfer> transfer) {
    if (!multi_) {
        multi_ = libcurl().multi_init();
        libcurl().multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
        libcurl().multi_setopt(
            multi_, CURLMOPT_SOCKETFUNCTION, +[](CURL*, curl_socket_t socket, int what, void* self, void*) {
                CurlThread::shared().watch(socket, what, static_cast<CurlPool*>(self));
                return 0;
            });
        libcurl().multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
        libcurl().multi_setopt(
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

// libcurl delivers the bytes that it held back inside this call. When they are refused, as over the body's
// limit, it says so here alone and never looks at the transfer again.
void CurlPool::resume(const std::shared_ptr<CurlTransfer>& transfer) {
    const CURLcode code = transfer->resume();
    if (code != CURLE_OK && std::erase(transfers_, transfer) > 0) transfer->finish(multi_, code);
}

void CurlPool::end(const std::shared_ptr<CurlTransfer>& transfer) {
    if (std::erase(transfers_, transfer) > 0) transfer->end(multi_);
}

void CurlPool::on_socket(int socket, int what) {
    int running = 0;
    libcurl().multi_socket_action(multi_, socket, what, &running);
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
        transfer->notify_reader();
        next = std::min(next, transfer->deadline());
    }
    return next;
}

void CurlPool::collect_finished() {
    int left = 0;
    while (CURLMsg* message = libcurl().multi_info_read(multi_, &left)) {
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

Result<> CurlThread::start() {
    std::lock_guard lock(mutex_);
    if (running_) return {};
    epoll_fd_ = platform::Descriptor(epoll_create1(EPOLL_CLOEXEC));
    if (!epoll_fd_) return fail_system(errno);
    wake_fd_ = platform::Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    if (!wake_fd_) return fail_system(errno);
    epoll_event event{.events = EPOLLIN, .data = {.fd = wake_fd_.get()}};
    if (epoll_ctl(epoll_fd_.get(), EPOLL_CTL_ADD, wake_fd_.get(), &event) != 0) return fail_system(errno);

    // The thread, and those that libcurl starts from it to look names up, take no signals. Above all not
    // SIGPIPE, which OpenSSL raises when a server has left.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    auto started = platform::start_detached_thread("qv-http", [this] { run(); });
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    running_ = started.has_value();
    return started;
}

void CurlThread::post(std::move_only_function<void()> job) {
    {
        std::lock_guard lock(mutex_);
        jobs_.push_back(std::move(job));
        if (jobs_.size() > 1) return;  // the thread has been woken already
    }
    eventfd_write(wake_fd_.get(), 1);
}

void CurlThread::remove(CurlPool* pool) {
    std::erase(pools_, pool);
    std::erase_if(sockets_, [&](const auto& entry) { return entry.second == pool; });
}

void CurlThread::watch(int socket, int what, CurlPool* pool) {
    if (what == CURL_POLL_REMOVE) {
        epoll_ctl(epoll_fd_.get(), EPOLL_CTL_DEL, socket, nullptr);
        sockets_.erase(socket);
        return;
    }
    epoll_event event{.events = 0, .data = {.fd = socket}};
    if (what & CURL_POLL_IN) event.events |= EPOLLIN;
    if (what & CURL_POLL_OUT) event.events |= EPOLLOUT;
    bool known = !sockets_.insert_or_assign(socket, pool).second;
    if (!known || epoll_ctl(epoll_fd_.get(), EPOLL_CTL_MOD, socket, &event) != 0)
        epoll_ctl(epoll_fd_.get(), EPOLL_CTL_ADD, socket, &event);
}

void CurlThread::run() {
    libcurl().global_init(CURL_GLOBAL_DEFAULT);
    std::array<epoll_event, 64> events;
    Clock::time_point next = never;
    while (true) {
        int wait = -1;
        if (next != never) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now()).count();
            wait = static_cast<int>(std::clamp<std::int64_t>(left, 0, 1 << 30));
        }
        const int count = epoll_wait(epoll_fd_.get(), events.data(), events.size(), wait);
        for (int i = 0; i < count; ++i) {
            const epoll_event& event = events[static_cast<std::size_t>(i)];
            if (event.data.fd == wake_fd_.get()) {
                eventfd_t wakes;
                eventfd_read(wake_fd_.get(), &wakes);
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

// --- A transfer as its task sees it ---------------------------------------------------------------

Result<std::shared_ptr<CurlTransfer>> start_transfer(std::shared_ptr<CurlPool> pool,
                                                     TransferRequest request) {
    QV_TRY(load_libcurl());
    QV_TRY(CurlThread::shared().start());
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
    if (!detail::spend_budget()) co_await yield_now();
    auto& inbox = transfer->inbox;
    while (true) {
        Bytes bytes;
        bool paused = false;
        {
            std::lock_guard lock(inbox.mutex);
            bytes.swap(inbox.bytes);
            paused = std::exchange(inbox.full, false);
            if (bytes.empty() && inbox.error) co_return std::unexpected(*inbox.error);
            if (bytes.empty() && inbox.ended) co_return Bytes{};
        }
        if (paused) CurlThread::shared().post([transfer] { transfer->pool()->resume(transfer); });
        if (!bytes.empty()) co_return bytes;
        co_await inbox.changed.wait();
    }
}

}  // namespace qv::net
