#include "src/guests/guest_server.h"

#include <chrono>
#include <thread>
#include <utility>
#include <vector>

#include "base/json_record.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/guests/window_requests.h"

namespace qv::guests {

namespace {

using namespace std::chrono_literals;
using platform::log_line;
using platform::RequestServer;

}  // namespace

std::shared_ptr<GuestServer> GuestServer::start(std::string channel, std::function<void()> notify) {
    std::shared_ptr<GuestServer> server(new GuestServer(std::move(channel), std::move(notify)));
    // Windows may ask from now on, unless another player is still asked here.
    auto claimed = RequestServer::serve(server->channel_);
    auto started =
        platform::start_detached_thread("guest-ask", [server, claimed = std::move(claimed)]() mutable {
            if (!claimed) claimed = RequestServer::serve_when_free(server->channel_);
            server->serve_guest_pipe(std::move(claimed));
        });
    if (!started) log_line("[guest] no pipe for the windows' requests: {}", started.error().message());
    return server;
}

void GuestServer::serve_guest_pipe(Result<RequestServer> claimed) {
    if (!claimed) {
        log_line("[guest] no pipe for the windows' requests: {}", claimed.error().message());
        return;
    }
    const auto server = std::make_shared<RequestServer>(*std::move(claimed));
    {
        const std::scoped_lock lock(mutex_);
        if (stopped_) return;
        server_ = server;
    }
    for (;;) {
        auto guest = server->accept();
        if (!guest && guest.error().kind() == ErrorKind::closed) return;
        if (!guest) {  // most likely too many files are open
            log_line("[guest] the pipe for the windows' requests has no free instance: {}",
                     guest.error().message());
            std::this_thread::sleep_for(1s);
            continue;
        }
        // Without a thread the guest sees us hang up.
        static_cast<void>(platform::start_detached_thread(
            "guest-ask-one", [self = shared_from_this(), guest = *std::move(guest)]() mutable {
                self->run_guest_ask_loop(std::move(guest));
            }));
    }
}

void GuestServer::stop() {
    const std::scoped_lock lock(mutex_);
    stopped_ = true;
    if (server_) server_->stop();
    server_.reset();
}

void GuestServer::run_guest_ask_loop(platform::RequestChannel guest) {
    const auto request = guest.receive(5s);
    const auto done = request ? carry_out(*request) : fail("not a request");
    const platform::Deadline end(5s);
    const JsonObject answer =
        done ? JsonObject{{"ok", true}} : JsonObject{{"ok", false}, {"error", done.error().message()}};
    if (guest.send(write_json(answer), end)) guest.wait_for_hang_up(end);
}

Result<> GuestServer::carry_out(const std::string& request) {
    auto paths = read_json<std::vector<std::string>>(request);
    if (!paths) return fail("not a request");
    return window_requests().open(*std::move(paths), notify_);
}

}  // namespace qv::guests
