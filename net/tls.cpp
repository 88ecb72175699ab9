#include "net/tls.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>

#include "base/address.h"
#include "net/sync.h"
#include "net/timer.h"

namespace qv::net {

namespace {

constexpr std::size_t max_record_size = 16 * 1024;  // the most that one TLS record carries

// OpenSSL's words for what has just failed on this thread.
Error tls_error(std::string_view otherwise) {
    const unsigned long code = ERR_peek_last_error();
    const char* reason = ERR_reason_error_string(code);
    ERR_clear_error();
    return Error(reason != nullptr ? reason : std::string(otherwise));
}

// What OpenSSL calls when the settings bring a check of their own. The reason for a refusal goes where the
// connection's ex_data points.
int check_certificate(X509_STORE_CTX* chain, void* settings) {
    X509* const server = X509_STORE_CTX_get0_cert(chain);
    Bytes certificate(static_cast<std::size_t>(std::max(0, i2d_X509(server, nullptr))));
    unsigned char* end = certificate.data();
    i2d_X509(server, &end);
    auto verdict = static_cast<const TlsSettings*>(settings)->check(certificate);
    if (verdict) return 1;
    auto* tls = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
    *static_cast<std::optional<Error>*>(SSL_get_ex_data(tls, 0)) = std::move(verdict).error();
    X509_STORE_CTX_set_error(chain, X509_V_ERR_APPLICATION_VERIFICATION);
    return 0;
}

}  // namespace

// OpenSSL reads from and writes to memory BIOs; this class carries the bytes between those and the stream
// below. So the lock on the TLS object is held for computing alone, and a read that waits stops no write.
struct TlsStream::State {
    std::unique_ptr<Stream> below;
    std::shared_ptr<ssl_st> tls;
    std::mutex mutex{};   // guards *tls with its two memory BIOs
    Mutex sending{};      // keeps the order of what goes out: held from taking it until it is sent
    bool broken = false;  // a piece was cut off half-way; guarded by `sending`
    std::array<std::uint8_t, max_record_size + 512> received{};

    // Sends what TLS has ready.
    Task<Result<>> flush() {
        const auto turn = co_await sending.lock();
        if (broken) co_return fail("the connection is broken", ErrorKind::closed);
        const Bytes ready = take_ready();
        if (ready.empty()) co_return Result<>();
        broken = true;
        auto sent = co_await below->write(ready);
        if (sent) broken = false;
        co_return sent;
    }
    Bytes take_ready() {
        std::lock_guard lock(mutex);
        BIO* const memory = SSL_get_wbio(tls.get());
        Bytes ready(BIO_ctrl_pending(memory));
        if (!ready.empty()) BIO_read(memory, ready.data(), static_cast<int>(ready.size()));
        return ready;
    }

    // Hands the next bytes from below to TLS. False at their end.
    Task<Result<bool>> fetch() {
        QV_CO_TRY(const std::size_t count, co_await below->read(received));
        if (count == 0) co_return false;
        std::lock_guard lock(mutex);
        BIO_write(SSL_get_rbio(tls.get()), received.data(), static_cast<int>(count));
        co_return true;
    }
};

TlsStream::TlsStream(std::unique_ptr<State> state) : state_(std::move(state)) {}
TlsStream::~TlsStream() = default;

Task<Result<std::unique_ptr<TlsStream>>> TlsStream::handshake(std::unique_ptr<Stream> below,
                                                              std::shared_ptr<ssl_st> tls) {
    SSL_set_bio(tls.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    auto state = std::make_unique<State>(std::move(below), std::move(tls));
    SSL* const raw = state->tls.get();
    std::optional<Error> refusal;
    SSL_set_ex_data(raw, 0, &refusal);
    for (;;) {
        ERR_clear_error();
        const int done = SSL_do_handshake(raw);
        const int reason = done == 1 ? SSL_ERROR_NONE : SSL_get_error(raw, done);
        std::optional<Error> failure;
        if (reason != SSL_ERROR_NONE && reason != SSL_ERROR_WANT_READ) {
            const long verdict = SSL_get_verify_result(raw);
            failure = refusal ? *refusal : tls_error("the TLS greeting failed");
            if (!refusal && verdict != X509_V_OK)
                failure = Error(X509_verify_cert_error_string(verdict)).with_context(failure->text());
        }
        // Also after a failure: an alert reports the reason to the other end.
        auto sent = co_await state->flush();
        if (failure) co_return fail(*std::move(failure));
        if (!sent) co_return fail(std::move(sent).error());
        if (reason == SSL_ERROR_NONE) break;
        QV_CO_TRY(const bool more, co_await state->fetch());
        if (!more) co_return fail("the connection ended during the TLS greeting", ErrorKind::unexpected_end);
    }
    SSL_set_ex_data(raw, 0, nullptr);
    co_return std::unique_ptr<TlsStream>(new TlsStream(std::move(state)));
}

Task<Result<std::size_t>> TlsStream::read(std::span<std::uint8_t> first, std::span<std::uint8_t> second) {
    if (!detail::spend_budget()) co_await yield_now();
    SSL* const tls = state_->tls.get();
    for (;;) {
        int reason = SSL_ERROR_NONE;
        std::size_t count = 0;
        std::optional<Error> failure;
        {
            std::lock_guard lock(state_->mutex);
            ERR_clear_error();
            if (const int done = SSL_read_ex(tls, first.data(), first.size(), &count); done != 1) {
                reason = SSL_get_error(tls, done);
                if (reason == SSL_ERROR_SSL) failure = tls_error("the TLS connection is broken");
            } else if (std::size_t more = 0;
                       count == first.size() && !second.empty() && SSL_pending(tls) > 0) {
                if (SSL_read_ex(tls, second.data(), second.size(), &more) == 1) count += more;
            }
        }
        if (failure) co_return fail(*std::move(failure));
        if (reason == SSL_ERROR_NONE) co_return count;
        if (reason != SSL_ERROR_WANT_READ) co_return std::size_t{0};
        QV_CO_TRY(const bool more, co_await state_->fetch());
        if (!more) co_return std::size_t{0};
    }
}

Task<Result<>> TlsStream::write(ByteView first, ByteView second) {
    for (ByteView rest : std::array{first, second}) {
        while (!rest.empty()) {
            const ByteView piece = rest.first(std::min(rest.size(), 4 * max_record_size));
            std::optional<Error> failure;
            {
                std::lock_guard lock(state_->mutex);
                ERR_clear_error();
                std::size_t count = 0;
                if (SSL_write_ex(state_->tls.get(), piece.data(), piece.size(), &count) != 1)
                    failure = tls_error("the TLS connection is closed");
            }
            if (failure) co_return fail(*std::move(failure));
            QV_CO_TRY(co_await state_->flush());
            rest = rest.subspan(piece.size());
        }
    }
    co_return Result<>();
}

Task<Result<>> TlsStream::finish() {
    {
        std::lock_guard lock(state_->mutex);
        ERR_clear_error();
        SSL_shutdown(state_->tls.get());
    }
    QV_CO_TRY(co_await state_->flush());
    co_return co_await state_->below->finish();
}

Task<> TlsStream::hung_up() { return state_->below->hung_up(); }

// --- The client -----------------------------------------------------------------------------------

struct TlsClient::Context {
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> tls;
    TlsSettings settings;
};

Result<TlsClient> TlsClient::create(TlsSettings settings) {
    ERR_clear_error();
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()),
                                                              &SSL_CTX_free);
    if (!context) return fail(tls_error("TLS is not available"));
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);

    std::string protocols;  // each with its length in front
    for (const std::string& protocol : settings.protocols) {
        if (protocol.empty() || protocol.size() > 255)
            return fail("invalid protocol name", ErrorKind::invalid_input);
        protocols += static_cast<char>(protocol.size());
        protocols += protocol;
    }
    if (!protocols.empty() &&
        SSL_CTX_set_alpn_protos(context.get(), reinterpret_cast<const unsigned char*>(protocols.data()),
                                static_cast<unsigned>(protocols.size())) != 0)
        return fail(tls_error("the protocol names are not accepted"));

    std::string schemes;
    for (const std::string& scheme : settings.signature_schemes)
        schemes += (schemes.empty() ? "" : ":") + scheme;
    if (!schemes.empty() && SSL_CTX_ctrl(context.get(), SSL_CTRL_SET_SIGALGS_LIST, 0, schemes.data()) != 1)
        return fail("unknown signature scheme", ErrorKind::invalid_input);

    auto client = std::make_shared<Context>(std::move(context), std::move(settings));
    if (client->settings.check) {
        SSL_CTX_set_cert_verify_callback(client->tls.get(), &check_certificate, &client->settings);
    } else if (SSL_CTX_set_default_verify_paths(client->tls.get()) != 1) {
        return fail(tls_error("the system's certificates cannot be read"));
    }
    return TlsClient(std::move(client));
}

Task<Result<std::unique_ptr<TlsStream>>> TlsClient::connect(std::unique_ptr<Stream> below,
                                                            std::string server) const {
    const auto context = context_;  // the check may be called as long as the handshake lasts
    const std::shared_ptr<SSL> tls(SSL_new(context->tls.get()), &SSL_free);
    if (!tls) co_return fail(tls_error("TLS is not available"));
    SSL_set_connect_state(tls.get());
    if (IpAddress::parse(server)) {
        X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls.get()), server.c_str());
    } else if (SSL_set1_host(tls.get(), server.c_str()) != 1 ||
               SSL_ctrl(tls.get(), SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name, server.data()) !=
                   1) {
        co_return fail("invalid server name", ErrorKind::invalid_input);
    }
    co_return co_await TlsStream::handshake(std::move(below), tls);
}

}  // namespace qv::net
