// One question and one answer between two processes of the same user on this machine.
//
// One process serves a name, any other asks there:
//
//     QV_TRY(auto channel, RequestChannel::open("quorvane2-window-0123456789abcdef", 10s));
//     QV_TRY(channel.send(request, 3s));
//     QV_TRY(auto answer, channel.receive(3s));
//
// Both ends are certain that the other one runs as the same user: nothing is ever sent to, or read from,
// anybody else. A message is one line of UTF-8 text of at most 16 MiB; the line end is added and taken away
// here.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/descriptor.h"
#include "platform/file_lock.h"

namespace qv::platform {

// One connection, at either end. One thread at a time uses it; destroying it hangs up.
class RequestChannel {
public:
    // Reaches whoever serves the name. ErrorKind::not_found, at once, when nobody does; ErrorKind::busy when
    // more ask there than are being served until the deadline; ErrorKind::access_denied when it is another
    // user.
    static Result<RequestChannel> open(std::string_view name, Deadline deadline);

    // Sends one message. ErrorKind::timed_out when the other side does not take it before the deadline,
    // ErrorKind::closed when it has hung up.
    Result<> send(std::string_view message, Deadline deadline);

    // Waits for one message: up to the line end, or until the other side hangs up, which may be after
    // nothing. Whatever follows the line is dropped.
    Result<std::string> receive(Deadline deadline);

    // For the side that answers last: waits until the other one has hung up, and so has read the answer.
    void wait_for_hang_up(Deadline deadline);

    // Whether the other side has hung up by now. Never waits.
    bool has_hung_up() const;

private:
    friend class RequestServer;
    explicit RequestChannel(Descriptor socket) : socket_(std::move(socket)) {}

    Descriptor socket_;
};

// The serving side. It holds its name until it is destroyed or the process ends, by a crash too.
class RequestServer {
public:
    // ErrorKind::busy while another server holds the name.
    static Result<RequestServer> serve(std::string_view name);
    // Waits for as long as one does.
    static Result<RequestServer> serve_when_free(std::string_view name);

    // Waits for the next one who asks. Give each a thread of its own, and the next is served at once. After
    // stop() it fails with ErrorKind::closed; other failures pass, and accepting may be tried again.
    Result<RequestChannel> accept();

    // From any thread: ends accept() for good. Who asks from now on finds nobody.
    void stop();

    RequestServer(RequestServer&&) = default;
    RequestServer& operator=(RequestServer&&) = default;

private:
    static Result<RequestServer> serve_with(Result<FileLock> (*take)(const std::filesystem::path&),
                                            std::string_view name);
    RequestServer(FileLock name, Descriptor socket) : name_(std::move(name)), socket_(std::move(socket)) {}
    FileLock name_;
    Descriptor socket_;
};

}  // namespace qv::platform
