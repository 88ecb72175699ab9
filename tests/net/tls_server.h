// The far end of a TLS connection, with the system's own sockets and a certificate that it signed itself.
//
//     TlsServer tls("DNS:player.test");
//     RawServer server([&](RawPeer& peer, int) {
//         auto connection = tls.accept(peer);
//         connection.write(connection.read(5));
//     });
#pragma once

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <csignal>
#include <memory>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "tests/net/raw_peer.h"

namespace qv::net {

class TlsServer {
public:
    enum class Dates { valid, expired };

    explicit TlsServer(const char* names, Dates dates = Dates::valid) {
        const long begin = dates == Dates::valid ? -1000 : -2000;
        X509_gmtime_adj(X509_getm_notBefore(certificate_.get()), begin);
        X509_gmtime_adj(X509_getm_notAfter(certificate_.get()),
                        begin + 1'000 * (dates == Dates::valid ? 9 : 1));
        X509_set_version(certificate_.get(), 2);
        X509_set_pubkey(certificate_.get(), key_.get());
        X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate_.get()), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(names), -1, -1, 0);
        X509_set_issuer_name(certificate_.get(), X509_get_subject_name(certificate_.get()));
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, names);
        X509_add_ext(certificate_.get(), extension, -1);
        X509_EXTENSION_free(extension);
        X509_sign(certificate_.get(), key_.get(), EVP_sha256());
        SSL_CTX_use_certificate(context_.get(), certificate_.get());
        SSL_CTX_use_PrivateKey(context_.get(), key_.get());
        SSL_CTX_set_alpn_select_cb(
            context_.get(),
            [](SSL*, const unsigned char** chosen, unsigned char* size, const unsigned char* list,
               unsigned length, void* self) {
                static_cast<TlsServer*>(self)->offered.assign(reinterpret_cast<const char*>(list), length);
                *chosen = list + 1;
                *size = list[0];
                return SSL_TLSEXT_ERR_OK;
            },
            this);
    }

    std::string offered;  // the protocols of the last client that named some, each with its length in front

    // One connection as the server sees it. Each operation returns less than was asked for, or false, when
    // the client has gone or never finished the handshake.
    class Connection {
    public:
        Connection(SSL_CTX* context, const RawPeer& peer) : tls_(SSL_new(context), &SSL_free) {
            // OpenSSL's writes raise SIGPIPE when the client has left.
            sigset_t pipe;
            sigemptyset(&pipe);
            sigaddset(&pipe, SIGPIPE);
            pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
            SSL_set_fd(tls_.get(), peer.descriptor());
            SSL_accept(tls_.get());
        }
        std::string read(std::size_t size) {
            std::string text(size, ' ');
            std::size_t done = 0;
            for (std::size_t count = 0; done < size; done += count)
                if (SSL_read_ex(tls_.get(), text.data() + done, size - done, &count) != 1) break;
            text.resize(done);
            return text;
        }
        bool write(std::string_view text) {
            std::size_t count = 0;
            return SSL_write_ex(tls_.get(), text.data(), text.size(), &count) == 1;
        }
        void finish() { SSL_shutdown(tls_.get()); }
        SSL* raw() { return tls_.get(); }

    private:
        std::unique_ptr<SSL, decltype(&SSL_free)> tls_;
    };
    Connection accept(const RawPeer& peer) const { return {context_.get(), peer}; }

    // What a client pins.
    std::string digest() const {
        unsigned char* der = nullptr;
        const int size = i2d_X509(certificate_.get(), &der);
        auto text = hex(sha256(ByteView(der, static_cast<std::size_t>(size))));
        OPENSSL_free(der);
        return text;
    }
    // What a system that trusts this server has in its list of authorities.
    std::string pem() const {
        const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), &BIO_free);
        PEM_write_bio_X509(memory.get(), certificate_.get());
        char* text = nullptr;
        const long size = BIO_get_mem_data(memory.get(), &text);
        return {text, static_cast<std::size_t>(size)};
    }

private:
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context_{SSL_CTX_new(TLS_server_method()),
                                                                     &SSL_CTX_free};
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_{
        EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), &EVP_PKEY_free};
    const std::unique_ptr<X509, decltype(&X509_free)> certificate_{X509_new(), &X509_free};
};

}  // namespace qv::net
