// A web service on loopback that answers as the test says, and remembers each request byte for byte.
//
//     StandInService service(Scheme::https);
//     service.answer("/health", http_answer(204));
//     services.check_certificate = service.certificate_rule();
//     …
//     EXPECT_EQ(service.request_lines(), std::vector<std::string>{"GET /health"});
//
// Each connection has a thread and carries one request. Paths without an answer get 404. With https it also
// serves as a proxy that plays every host itself, which lets the real program reach it: see environment().
#pragma once

#include <fmt/core.h>

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/numbers.h"
#include "net/http.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "tests/net/tls_server.h"

namespace qv::test {

// `headers` are whole lines, each with its "\r\n".
inline std::string http_answer(int status, std::string_view body = "", std::string_view headers = "") {
    return fmt::format("HTTP/1.1 {} X\r\nConnection: close\r\nContent-Length: {}\r\n{}\r\n{}", status,
                       body.size(), headers, body);
}
inline std::string http_redirect(std::string_view location) {
    return http_answer(302, "", fmt::format("Location: {}\r\n", location));
}
// As answers: nothing until the client leaves; a body without an end.
inline const std::string http_silence = "silence";
inline const std::string http_endless = "endless";

enum class Scheme { http, https };

class StandInService {
public:
    // Gets the request's head and body, on its connection's thread.
    using Handler = std::function<std::string(const std::string& request)>;

    // `names` are those of its certificate.
    explicit StandInService(Scheme scheme = Scheme::http, const char* names = "DNS:localhost") {
        if (scheme == Scheme::https) tls_.emplace(names);
    }

    // `path` is without the query.
    void answer_with(const std::string& path, Handler handler) {
        handlers_.with([&](auto& handlers) { handlers[path] = std::move(handler); });
    }
    void answer(const std::string& path, std::string text) {
        answer_with(path, [text = std::move(text)](const std::string&) { return text; });
    }
    // Answers requests for a range of the file.
    void serve_file(const std::string& path, const std::filesystem::path& file) {
        answer_with(path, [bytes = platform::read_file(file).value()](const std::string& request) {
            const std::size_t begin = request.find("bytes=");
            const auto range =
                net::choose_range(request.substr(begin, request.find('\r', begin) - begin), bytes.size());
            return http_answer(range.status, std::string_view(bytes).substr(range.first, range.length),
                               "Content-Range: " + range.content_range.value() + "\r\n");
        });
    }

    std::uint16_t port() const { return server_.port(); }
    std::string url(std::string_view path = "", std::string_view host = "127.0.0.1") const {
        return fmt::format("{}://{}:{}{}", tls_ ? "https" : "http", host, port(), path);
    }

    // Both take the requests that have come since the last call of either. A line is "GET /path?query".
    std::vector<std::string> requests() {
        return requests_.with([](auto& requests) { return std::exchange(requests, {}); });
    }
    std::vector<std::string> request_lines() {
        auto lines = requests();
        for (std::string& line : lines) line.resize(line.find(" HTTP/1.1"));
        return lines;
    }

    std::string certificate_digest() const { return tls_.value().digest(); }

    // For home::Services: accepts this server alone.
    std::function<Result<>(ByteView)> certificate_rule() const {
        return [digest = certificate_digest()](ByteView certificate) -> Result<> {
            if (hex(sha256(certificate)) != digest) return fail("not the stand-in");
            return {};
        };
    }

    // Makes a program send all its https requests here, and trust the certificate, which is written to a
    // file.
    std::vector<platform::EnvironmentChange> environment(
        const std::filesystem::path& certificate_file) const {
        platform::replace_file(certificate_file, tls_.value().pem()).value();
        return {{"https_proxy", server_.url("")},
                {"no_proxy", "127.0.0.1"},
                {"SSL_CERT_FILE", certificate_file.native()}};
    }

private:
    void play(net::RawPeer& peer) {
        if (!tls_) {
            return serve(
                peer, [&](std::size_t size) { return peer.read_bytes(size); },
                [&](std::string_view text) { return peer.send(text); });
        }
        char first = 0;
        if (::recv(peer.descriptor(), &first, 1, MSG_PEEK) == 1 && first == 'C') {  // CONNECT
            peer.read_head();
            peer.send("HTTP/1.1 200 OK\r\n\r\n");
        }
        auto connection = [&] {
            const std::scoped_lock lock(handshake_mutex_);
            return tls_->accept(peer);
        }();
        serve(
            peer, [&](std::size_t size) { return connection.read(size); },
            [&](std::string_view text) { return connection.write(text); });
        connection.finish();
    }

    void serve(net::RawPeer& peer, const std::function<std::string(std::size_t)>& read,
               const std::function<bool(std::string_view)>& write) {
        std::string request;
        while (!request.ends_with("\r\n\r\n")) {
            const std::string byte = read(1);
            if (byte.empty()) return;
            request += byte;
        }
        const auto between = [&](std::string_view mark, std::string_view ends) {
            const std::size_t begin = request.find(mark) + mark.size();
            return request.substr(begin, request.find_first_of(ends, begin) - begin);
        };
        if (request.contains("Content-Length: ")) {
            request += read(parse_number<std::size_t>(between("Content-Length: ", "\r")).value());
        }
        requests_.with([&](auto& requests) { requests.push_back(request); });

        const Handler handler = handlers_.with([&](auto& handlers) { return handlers[between(" ", "? ")]; });
        const std::string text = handler ? handler(request) : http_answer(404);
        if (text == http_silence) {
            peer.read_to_end();
        } else if (text == http_endless) {
            const std::string blanks(1 << 16, ' ');
            for (bool open = write("HTTP/1.1 200 OK\r\n\r\n"); open;) open = write(blanks);
        } else {
            write(text);
        }
    }

    std::mutex handshake_mutex_;  // TlsServer makes one handshake at a time
    std::optional<net::TlsServer> tls_;
    platform::Locked<std::map<std::string, Handler>> handlers_;
    platform::Locked<std::vector<std::string>> requests_;
    net::RawServer server_{[this](net::RawPeer& peer, int) { play(peer); }};
};

}  // namespace qv::test
