// The first player, listening to the windows that were opened from it.
//
// They ask it to open another window (src/guests/window_requests.h); src/guests/first_player.h is their side.
// On the channel the question is one line of JSON, and so is the answer:
//
//     ["/films/a.mkv","https://example.org/b"]       {"ok":false,"error":"the disk is full"}
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/result.h"
#include "platform/request_channel.h"

namespace qv::guests {

class GuestServer : public std::enable_shared_from_this<GuestServer> {
public:
    // Serves the channel (guest_pipe_name) on threads of its own, as soon as no other player does. `notify`
    // is called on any thread whenever a request waits for the interface. A failure has been logged.
    static std::shared_ptr<GuestServer> start(std::string channel, std::function<void()> notify);

    // Nobody is heard any more, from the return on. Any thread.
    void stop();

private:
    GuestServer(std::string channel, std::function<void()> notify)
        : channel_(std::move(channel)), notify_(std::move(notify)) {}

    void serve_guest_pipe(Result<platform::RequestServer> claimed);
    void run_guest_ask_loop(platform::RequestChannel guest);
    Result<> carry_out(const std::string& request);

    const std::string channel_;
    const std::function<void()> notify_;

    std::mutex mutex_;  // guards what follows
    bool stopped_ = false;
    std::shared_ptr<platform::RequestServer> server_;
};

}  // namespace qv::guests
