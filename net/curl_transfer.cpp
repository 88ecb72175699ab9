#include "net/curl_transfer.h"

#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include "base/numbers.h"
#include "base/text.h"
#include "net/http_head.h"
#include "net/libcurl.h"
#include "net/socket.h"

namespace qv::net {

namespace {

constexpr std::size_t receive_size = 128 * 1024;  // taken from a socket at once
// With so much of a body waiting for its reader the server is held back. What has been received by then still
// comes, up to twice as much.
constexpr std::size_t inbox_limit = receive_size;

// libcurl keeps every line, and each one renews the idle timeout.
constexpr std::size_t max_head_size = 256 * 1024;  // interim responses included
constexpr std::size_t max_trailer_size = 16 * 1024;

// The system's trusted certificates, read once, when first needed.
X509_STORE* trusted_certificates() {
    static X509_STORE* const store = [] {
        X509_STORE* const made = X509_STORE_new();
        if (made != nullptr) X509_STORE_set_default_paths(made);
        return made;
    }();
    return store;
}

// libcurl would unpack any other coding, into memory and past every limit.
bool is_unknown_transfer_coding(std::string_view name, std::string_view value) {
    return equals_ignoring_ascii_case(name, "transfer-encoding") &&
           !equals_ignoring_ascii_case(value, "chunked");
}

// libcurl does not say whether a connection is for a proxy, but no other goes to a port that is not the
// URL's.
bool is_system_proxy(const HttpClientSettings& settings, const std::string& url, const Endpoint& to) {
    if (settings.proxy != http_system_proxy) return false;
    const auto parsed = Url::parse(url);
    return parsed && parsed->port_or_default() != to.port;
}

bool is_on_this_machine(const std::string& url) {
    const auto parsed = Url::parse(url);
    const auto address = parsed ? parsed->address() : std::nullopt;
    return address && address->is_loopback();
}

template <class Value>
void set(CURL* easy, CURLoption option, Value value) {
    libcurl().easy_setopt(easy, option, value);
}

}  // namespace

void CurlTransfer::start(CURLM* multi) {
    const HttpClientSettings& settings = settings_of(*pool_);
    last_byte_ = Clock::now();
    easy_ = libcurl().easy_init();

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
    // An unset proxy would be taken from the environment, and so would the hosts that go past it.
    if (settings.proxy != http_system_proxy) {
        set(easy_, CURLOPT_PROXY, settings.proxy.c_str());
        set(easy_, CURLOPT_NOPROXY, "");
    } else if (is_on_this_machine(request_.url)) {
        set(easy_, CURLOPT_PROXY, "");
    }

    // libcurl would read all trusted certificates again for each connection.
    for (const auto option : {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH})
        set(easy_, option, static_cast<const char*>(nullptr));
    if (settings.check_certificate) set(easy_, CURLOPT_SSL_VERIFYHOST, 0L);

    set_request();
    set_callbacks();
    libcurl().multi_add_handle(multi, easy_);
}

void CurlTransfer::set_request() {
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
        // libcurl would name a type of its own, and wait for 100 Continue before it sends a long body.
        if (!request_.headers.find("content-type"))
            header_lines_ = libcurl().slist_append(header_lines_, "Content-Type:");
        header_lines_ = libcurl().slist_append(header_lines_, "Expect:");
    }
    if (request_.method == "HEAD") {
        set(easy_, CURLOPT_NOBODY, 1L);
    } else {
        set(easy_, CURLOPT_CUSTOMREQUEST, request_.method.c_str());
    }
    for (const auto& [name, value] : request_.headers) {
        std::string line = value.empty() ? name + ";" : name + ": " + value;
        header_lines_ = libcurl().slist_append(header_lines_, line.c_str());
    }
    set(easy_, CURLOPT_HTTPHEADER, header_lines_);
}

void CurlTransfer::set_callbacks() {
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
    set(easy_, CURLOPT_SSL_CTX_DATA, this);
    set(
        easy_, CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* context, void* self) {
            static_cast<CurlTransfer*>(self)->configure_tls(static_cast<SSL_CTX*>(context));
            return CURLE_OK;
        });
}

CURLcode CurlTransfer::resume() {
    if (!easy_ || !paused_) return CURLE_OK;
    paused_ = false;
    last_byte_ = Clock::now();
    return libcurl().easy_pause(easy_, CURLPAUSE_CONT);
}

void CurlTransfer::end(CURLM* multi) {
    libcurl().multi_remove_handle(multi, easy_);
    libcurl().easy_cleanup(easy_);
    libcurl().slist_free_all(header_lines_);
    easy_ = nullptr;
}

void CurlTransfer::finish(CURLM* multi, CURLcode code) {
    // libcurl takes a response that is cut off inside its head for a success.
    if (code == CURLE_OK && !head_done_)
        cause_ = Error("the response ended inside its head", ErrorKind::unexpected_end);
    std::optional<HttpError> error;
    if (code != CURLE_OK || !head_done_) error = describe(code);
    end(multi);
    {
        std::lock_guard lock(inbox.mutex);
        inbox.ended = true;
        inbox.error = std::move(error);
    }
    inbox.changed.notify_one();
}

Clock::time_point CurlTransfer::deadline() const {
    const auto& idle = settings_of(*pool_).idle_timeout;
    if (!idle || paused_) return request_.deadline;
    return std::min(request_.deadline, last_byte_ + *idle);
}

bool CurlTransfer::read_header(std::string_view line) {
    last_byte_ = Clock::now();
    header_bytes_ += line.size();
    if (header_bytes_ > (head_done_ ? max_trailer_size : max_head_size)) {
        cause_ =
            Error(head_done_ ? "the trailers are too large" : "the head is too large", ErrorKind::too_large);
        return false;
    }
    if (head_done_) return true;  // trailers are of no use
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);

    if (line.empty()) return end_head();

    const std::size_t colon = line.find(':');
    const std::string_view name = line.substr(0, colon);
    if (colon == line.npos || !is_http_token(name)) return true;  // the status line, or junk
    std::string_view value = line.substr(colon + 1);
    value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
    value = value.substr(0, value.find_last_not_of(" \t") + 1);
    if (is_unknown_transfer_coding(name, value)) {
        cause_ = Error("unsupported transfer coding", ErrorKind::unsupported);
        return false;
    }
    head_.headers.add(std::string(name), std::string(value));
    return true;
}

// Hands the complete head to the task, unless it is an interim one. False ends the transfer.
bool CurlTransfer::end_head() {
    // libcurl's reading of the status line decides whether a body follows, so there must be no second one.
    long status = 0;
    libcurl().easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
    if (status < 200 && status != 101) {
        head_ = {};
        return true;
    }
    head_.status = static_cast<int>(status);
    head_done_ = true;
    header_bytes_ = 0;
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
    if (!head_done_) {  // libcurl also takes a line that only begins with a carriage return for an empty one
        cause_ = Error("malformed response head");
        return 0;
    }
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
    // From here until resume(), also when the reader has emptied the inbox already.
    if (full && !std::exchange(paused_, true)) libcurl().easy_pause(easy_, CURLPAUSE_RECV);
    received_ += bytes.size();
    has_new_bytes_ = true;
    return bytes.size();
}

int CurlTransfer::open_socket(const curl_sockaddr& address) {
    const HttpClientSettings& settings = settings_of(*pool_);
    SocketAddress to;
    std::memcpy(to.get(), &address.addr, std::min<std::size_t>(address.addrlen, to.size));
    if (settings.allow_address && !is_system_proxy(settings, request_.url, to.endpoint()) &&
        !settings.allow_address(to.endpoint().address)) {
        address_refused_ = true;
        return CURL_SOCKET_BAD;
    }
    address_allowed_ = true;
    platform::Descriptor opened(socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol));
    // No device leads to a proxy on this machine, and nothing on the way to it leaves the machine.
    const bool is_local_proxy = !settings.proxy.empty() && to.endpoint().address.is_loopback();
    if (opened.get() >= 0 && !settings.device.empty() && !is_local_proxy) {
        if (auto bound = bind_to_device(opened.get(), settings.device); !bound) {
            cause_ = bound.error();
            return CURL_SOCKET_BAD;
        }
    }
    return opened.release();
}

void CurlTransfer::configure_tls(SSL_CTX* context) {
    if (!settings_of(*pool_).check_certificate) {
        SSL_CTX_ctrl(context, SSL_CTRL_SET_VERIFY_CERT_STORE, 1, trusted_certificates());
        return;
    }
    const auto check = +[](X509_STORE_CTX* chain, void* self) {
        return static_cast<CurlTransfer*>(self)->check_certificate(chain) ? 1 : 0;
    };
    SSL_CTX_set_cert_verify_callback(context, check, this);
    // The connection may outlive this transfer, and must not ask it again then.
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
}

bool CurlTransfer::check_certificate(X509_STORE_CTX* chain) {
    unsigned char* der = nullptr;
    int size = i2d_X509(X509_STORE_CTX_get0_cert(chain), &der);
    if (size < 0) return false;
    auto verdict = settings_of(*pool_).check_certificate(ByteView(der, static_cast<std::size_t>(size)));
    OPENSSL_free(der);
    if (!verdict) cause_ = verdict.error();
    X509_STORE_CTX_set_error(chain, verdict ? X509_V_OK : X509_V_ERR_CERT_REJECTED);
    return verdict.has_value();
}

HttpError CurlTransfer::describe(CURLcode code) const {
    auto kind = ErrorKind::other;
    std::string text = libcurl().easy_strerror(code);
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
            } else if (long reason = 0;
                       libcurl().easy_getinfo(easy_, CURLINFO_OS_ERRNO, &reason), reason != 0) {
                text += ": " + Error::from_system(static_cast<int>(reason)).text();
            }
            break;
        default: break;
    }
    Error cause = cause_.value_or(Error(std::move(text), kind));
    return {cause.with_context(head_done_ ? "request or response body error" : "error sending request"),
            connected_};
}

}  // namespace qv::net
