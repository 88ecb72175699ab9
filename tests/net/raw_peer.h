// The far end of a test as plain bytes: a server whose every connection is played by a function on a thread
// of its own, with the system's own sockets.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "platform/descriptor.h"

namespace qv::net {

class RawPeer {
public:
    explicit RawPeer(platform::Descriptor socket) : socket_(std::move(socket)) {}

    static RawPeer connect(std::uint16_t port) {
        platform::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address = loopback(port);
        if (::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) std::abort();
        return RawPeer(std::move(socket));
    }

    // False when the other end is gone.
    bool send(std::string_view bytes) {
        while (!bytes.empty()) {
            ssize_t count = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (count <= 0) return false;
            bytes.remove_prefix(static_cast<std::size_t>(count));
        }
        return true;
    }

    // Everything up to and with `end`, or up to the end of the stream.
    std::string read_until(std::string_view end) {
        while (!received_.contains(end) && receive()) {
        }
        std::size_t found = received_.find(end);
        return take(found == received_.npos ? received_.size() : found + end.size());
    }
    std::string read_head() { return read_until("\r\n\r\n"); }
    std::string read_bytes(std::size_t count) {
        while (received_.size() < count && receive()) {
        }
        return take(std::min(count, received_.size()));
    }
    std::string read_to_end() {
        while (receive()) {
        }
        return take(received_.size());
    }

    void stop_sending() { ::shutdown(socket_.get(), SHUT_WR); }
    int descriptor() const { return socket_.get(); }

    static sockaddr_in loopback(std::uint16_t port) {
        return {.sin_family = AF_INET,
                .sin_port = htons(port),
                .sin_addr = {htonl(INADDR_LOOPBACK)},
                .sin_zero = {}};
    }

private:
    bool receive() {
        char buffer[16 * 1024];
        ssize_t count = ::recv(socket_.get(), buffer, sizeof buffer, 0);
        if (count > 0) received_.append(buffer, static_cast<std::size_t>(count));
        return count > 0;
    }
    std::string take(std::size_t count) {
        std::string taken = received_.substr(0, count);
        received_.erase(0, count);
        return taken;
    }

    platform::Descriptor socket_;
    std::string received_;
};

class RawServer {
public:
    // `play` gets each connection and its number, counted from 0.
    explicit RawServer(std::function<void(RawPeer& peer, int number)> play)
        : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), play_(std::move(play)) {
        sockaddr_in address = RawPeer::loopback(0);
        socklen_t size = sizeof address;
        if (::bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size) != 0 ||
            ::listen(listener_.get(), 64) != 0)
            std::abort();
        ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        accepting_ = std::thread([this] { accept(); });
    }

    // Waits until every connection has been played to its end.
    ~RawServer() {
        ::shutdown(listener_.get(), SHUT_RDWR);
        accepting_.join();
        for (std::thread& thread : playing_) thread.join();
    }

    std::uint16_t port() const { return port_; }
    std::string url(std::string_view path) const {
        return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
    }
    int connections() const { return count_; }

private:
    void accept() {
        while (true) {
            platform::Descriptor socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!socket) return;
            playing_.emplace_back([this, number = count_++, peer = RawPeer(std::move(socket))]() mutable {
                play_(peer, number);
            });
        }
    }

    platform::Descriptor listener_;
    std::uint16_t port_ = 0;
    std::function<void(RawPeer&, int)> play_;
    std::atomic<int> count_ = 0;
    std::thread accepting_;
    std::vector<std::thread> playing_;  // touched by `accepting_` alone until that has ended
};

}  // namespace qv::net
