#include "platform/request_channel.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>

#include <fmt/core.h>

#include "base/text.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/linux/poll.h"

namespace qv::platform {

namespace {

constexpr std::size_t longest_message = 16 * 1024 * 1024;

// A socket's path holds 107 bytes only, and the folder's own may be longer: so the folder is opened,
// and the socket named through that.
struct SocketAddress {
    Descriptor folder;
    sockaddr_un address{};

    static Result<SocketAddress> of(const std::filesystem::path& folder, std::string_view name) {
        SocketAddress target;
        target.folder = Descriptor(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!target.folder) return fail_system(errno);
        const std::string path = fmt::format("/proc/self/fd/{}/{}", target.folder.get(), name);
        if (path.size() >= sizeof target.address.sun_path) return fail_system(ENAMETOOLONG);
        target.address.sun_family = AF_UNIX;
        std::ranges::copy(path, target.address.sun_path);
        return target;
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }
};

Result<Descriptor> make_socket() {
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) return fail_system(errno);
    return socket;
}

// Fails when another user is at the other end.
Result<> check_other_side(const Descriptor& socket) {
    ucred other{};
    socklen_t size = sizeof other;
    if (::getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &other, &size) != 0) return fail_system(errno);
    if (other.uid != ::geteuid()) return fail("another user is at the other end", ErrorKind::access_denied);
    return {};
}

}  // namespace

// --- One connection -------------------------------------------------------------------------------

Result<RequestChannel> RequestChannel::open(std::string_view name, Deadline deadline) {
    QV_TRY(auto folder, runtime_folder());
    QV_TRY(auto target, SocketAddress::of(folder, name));
    QV_TRY(auto socket, make_socket());
    // While more ask than the server's queue holds, connecting waits for as long as sending may take.
    const auto wait = std::clamp<Clock::duration>(deadline.remaining(), std::chrono::milliseconds(1),
                                                  std::chrono::hours(24));
    const auto microseconds = std::chrono::duration_cast<std::chrono::microseconds>(wait).count();
    const timeval limit{.tv_sec = microseconds / 1'000'000, .tv_usec = microseconds % 1'000'000};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    if (uninterrupted([&] { return ::connect(socket.get(), target.get(), sizeof target.address); }) != 0) {
        // A socket that nobody listens at is what a server that crashed leaves behind.
        if (errno == ECONNREFUSED) return fail_system(ENOENT);
        return fail_system(errno);
    }
    QV_TRY(check_other_side(socket));
    return RequestChannel(std::move(socket));
}

Result<> RequestChannel::send(std::string_view message, Deadline deadline) {
    std::string rest = std::string(message) + '\n';
    std::size_t sent = 0;
    while (sent < rest.size()) {
        if (!wait_until_ready(socket_.get(), POLLOUT, deadline)) return fail_system(ETIMEDOUT);
        const ssize_t count =
            ::send(socket_.get(), rest.data() + sent, rest.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0 && errno != EAGAIN && errno != EINTR) return fail_system(errno);
        sent += static_cast<std::size_t>(std::max<ssize_t>(count, 0));
    }
    return {};
}

Result<std::string> RequestChannel::receive(Deadline deadline) {
    std::string message;
    for (;;) {
        if (!wait_until_ready(socket_.get(), POLLIN, deadline)) return fail_system(ETIMEDOUT);
        std::array<char, 8192> buffer;
        const ssize_t count = ::recv(socket_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (count < 0 && errno != ECONNRESET) return fail_system(errno);
        const std::string_view fresh(buffer.data(), static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        const auto end = fresh.find('\n');
        message += fresh.substr(0, end);
        if (message.size() >= longest_message) return fail("the message is too long", ErrorKind::too_large);
        if (end != fresh.npos || count <= 0) break;
    }
    if (!is_valid_utf8(message)) return fail("the message is not text", ErrorKind::invalid_input);
    return message;
}

void RequestChannel::wait_for_hang_up(Deadline deadline) {
    std::array<char, 8192> dropped;
    while (wait_until_ready(socket_.get(), POLLIN, deadline)) {
        const ssize_t count = ::recv(socket_.get(), dropped.data(), dropped.size(), MSG_DONTWAIT);
        if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) return;
    }
}

bool RequestChannel::has_hung_up() const {
    pollfd state{.fd = socket_.get(), .events = POLLRDHUP, .revents = 0};
    return uninterrupted([&] { return ::poll(&state, 1, 0); }) > 0;
}

// --- The serving side -----------------------------------------------------------------------------

Result<RequestServer> RequestServer::serve(std::string_view name) {
    return serve_with(FileLock::try_exclusive, name);
}

Result<RequestServer> RequestServer::serve_when_free(std::string_view name) {
    return serve_with(FileLock::exclusive, name);
}

Result<RequestServer> RequestServer::serve_with(Result<FileLock> (*take)(const std::filesystem::path&),
                                                std::string_view name) {
    QV_TRY(auto folder, runtime_folder());
    QV_TRY(auto lock, take(folder / fmt::format("{}.lock", name)));
    // The lock says that nobody serves the name, so whatever lies there was left behind. The new socket takes
    // its place only when it listens already: whoever finds it is heard.
    const std::string fresh = fmt::format("{}.new", name);
    QV_TRY(auto target, SocketAddress::of(folder, fresh));
    QV_TRY(auto socket, make_socket());
    ::unlink((folder / fresh).c_str());
    if (::bind(socket.get(), target.get(), sizeof target.address) != 0) return fail_system(errno);
    if (::listen(socket.get(), 255) != 0) return fail_system(errno);
    QV_TRY(rename_path(folder / fresh, folder / name));
    return RequestServer(std::move(lock), std::move(socket));
}

Result<RequestChannel> RequestServer::accept() {
    for (;;) {
        Descriptor socket(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket && errno == EINVAL) return fail("the server has stopped", ErrorKind::closed);
        if (!socket && (errno == EINTR || errno == ECONNABORTED)) continue;
        if (!socket) return fail_system(errno);
        // Nobody else can enter the folder, except for the machine's administrator.
        if (check_other_side(socket)) return RequestChannel(std::move(socket));
    }
}

void RequestServer::stop() { ::shutdown(socket_.get(), SHUT_RDWR); }

}  // namespace qv::platform
