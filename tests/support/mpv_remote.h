// Speaks with the mpv inside of a running program, over the socket that mpv's option `input-ipc-server`
// names.
//
//     MpvRemote mpv(socket);                         // waits until the program listens
//     mpv.command({"seek", 10, "absolute+exact"});
//     EXPECT_EQ(mpv.property("time-pos").as_f64(), 10);
//
// Everything that fails throws.
#pragma once

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <array>
#include <cstring>
#include <deque>
#include <filesystem>
#include <limits>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

#include "base/json.h"
#include "base/numbers.h"
#include "platform/clock.h"
#include "platform/descriptor.h"

namespace qv::test {

class MpvRemote {
public:
    explicit MpvRemote(const std::filesystem::path& socket,
                       platform::Deadline deadline = std::chrono::seconds(30)) {
        sockaddr_un address{.sun_family = AF_UNIX};
        std::strncpy(address.sun_path, socket.c_str(), sizeof address.sun_path - 1);
        for (;;) {
            connection_ = platform::Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
            if (::connect(connection_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
                return;
            if (deadline.passed()) throw std::runtime_error("mpv does not listen");
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }

    // Sends one of mpv's commands, and does not wait for its answer.
    std::string send(JsonArray words) {
        std::string line =
            write_json(JsonObject{{"command", std::move(words)}, {"request_id", ++last_request_}}) + "\n";
        if (::send(connection_.get(), line.data(), line.size(), MSG_NOSIGNAL) !=
            static_cast<ssize_t>(line.size()))
            throw std::runtime_error("mpv is gone");
        return line;
    }
    // The same with its answer.
    Json command(JsonArray words) {
        const std::string line = send(std::move(words));
        for (const platform::Deadline deadline = std::chrono::seconds(30);;) {
            Json message = next_message(deadline);
            if (message.find("event")) {
                events_.push_back(std::move(message));
            } else if (message.find("request_id")->as_i64() == last_request_) {
                if (const std::string& error = message.find("error")->text(); error != "success")
                    throw std::runtime_error("mpv refuses " + line + error);
                const Json* data = message.find("data");
                return data ? *data : Json();
            }
        }
    }
    Json property(const char* name) { return command({"get_property", name}); }
    // NaN while mpv doesn't know it, as between two films.
    double number(const char* name) {
        const Json text = command({"expand-text", "${=" + std::string(name) + ":}"});
        return parse_decimal(text.text()).value_or(std::numeric_limits<double>::quiet_NaN());
    }
    void set(const char* name, Json value) { command({"set_property", name, std::move(value)}); }

    // The next event of this name, also one that came before the question. Those before it are forgotten.
    Json wait_for(std::string_view event, platform::Deadline deadline = std::chrono::seconds(30)) {
        for (;;) {
            Json message;
            if (events_.empty()) {
                message = next_message(deadline);
            } else {
                message = std::move(events_.front());
                events_.pop_front();
            }
            const Json* name = message.find("event");
            if (name && name->text() == event) return message;
        }
    }

private:
    Json next_message(platform::Deadline deadline) {
        for (;;) {
            if (const auto end = ahead_.find('\n'); end != std::string::npos) {
                const std::string line = ahead_.substr(0, end);
                ahead_.erase(0, end + 1);
                return parse_json(line).value();
            }
            pollfd ready{.fd = connection_.get(), .events = POLLIN};
            const auto timeout_ms =
                std::chrono::ceil<std::chrono::milliseconds>(deadline.remaining()).count();
            std::array<char, 4096> buffer{};
            if (::poll(&ready, 1, static_cast<int>(timeout_ms)) <= 0)
                throw std::runtime_error("mpv does not answer");
            const auto count = ::recv(connection_.get(), buffer.data(), buffer.size(), 0);
            if (count <= 0) throw std::runtime_error("mpv is gone");
            ahead_.append(buffer.data(), static_cast<std::size_t>(count));
        }
    }

    platform::Descriptor connection_;
    std::string ahead_;
    std::deque<Json> events_;
    std::int64_t last_request_ = 0;
};

}  // namespace qv::test
