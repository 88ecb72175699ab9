#include "net/tcp.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/sendfile.h>
#include <sys/uio.h>

#include <array>
#include <cerrno>
#include <vector>

#include "net/readiness.h"
#include "net/runtime.h"
#include "net/socket.h"

namespace qv::net {

namespace {

constexpr int listen_backlog = 1024;

iovec region(std::span<const std::uint8_t> bytes) {
    return {const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
}

// So much of a file is sent between two checks of whether it is in the page cache.
constexpr std::uint64_t file_window_size = 1024 * 1024;

// Asks for the first and the last byte of a range; files are cached in long runs.
bool is_in_memory(const platform::File& file, std::uint64_t offset, std::uint64_t length) {
    char byte = 0;
    const iovec one{&byte, 1};
    for (const std::uint64_t position : {offset, offset + length - 1}) {
        if (::preadv2(file.descriptor(), &one, 1, static_cast<off_t>(position), RWF_NOWAIT) < 0) return false;
    }
    return true;
}

Result<> read_into_memory(const platform::File& file, std::uint64_t offset, std::uint64_t length) {
    std::vector<std::uint8_t> buffer(128 * 1024);
    for (std::uint64_t done = 0; done < length; done += buffer.size())
        QV_TRY(file.read_at(offset + done, buffer));
    return {};
}

}  // namespace

// --- Streams --------------------------------------------------------------------------------------

TcpStream::TcpStream(platform::Descriptor socket, Endpoint peer) : socket_(std::move(socket)), peer_(peer) {
    // Whole messages are written at once, so waiting for more would only delay them.
    static_cast<void>(set_option(socket_.get(), IPPROTO_TCP, TCP_NODELAY, 1));  // it works without, too
}

void TcpStream::detect_loss() {
    constexpr std::array<std::array<int, 3>, 4> options{{{SOL_SOCKET, SO_KEEPALIVE, 1},
                                                         {IPPROTO_TCP, TCP_KEEPIDLE, 30},
                                                         {IPPROTO_TCP, TCP_KEEPINTVL, 5},
                                                         {IPPROTO_TCP, TCP_KEEPCNT, 4}}};
    for (const auto& [level, option, value] : options)
        static_cast<void>(set_option(socket_.get(), level, option, value));  // reads have a time limit, too
}

Task<Result<TcpStream>> TcpStream::connect(Endpoint to, std::string device) {
    QV_CO_TRY(auto socket, open_socket(to.address, SOCK_STREAM));
    if (!device.empty()) QV_CO_TRY(bind_to_device(socket.get(), device));
    const SocketAddress address(to);
    for (;;) {
        const Readiness readiness = writing(socket.get());
        // Called again, connect reports how the attempt stands.
        if (::connect(socket.get(), address.get(), address.size) == 0 || errno == EISCONN) break;
        if (errno != EINPROGRESS && errno != EALREADY && errno != EINTR) co_return fail_system(errno);
        co_await readiness.changed();
    }
    co_return TcpStream(std::move(socket), to);
}

Task<Result<std::size_t>> TcpStream::read(std::span<std::uint8_t> first, std::span<std::uint8_t> second) {
    const std::array<iovec, 2> regions{region(first), region(second)};
    if (!detail::spend_budget()) co_await yield_now();
    for (;;) {
        const Readiness readiness = reading(socket_.get());
        const ssize_t count = ::readv(socket_.get(), regions.data(), second.empty() ? 1 : 2);
        if (count >= 0) co_return static_cast<std::size_t>(count);
        if (errno == EINTR) continue;
        if (errno != EAGAIN) co_return fail_system(errno);
        co_await readiness.changed();
    }
}

Task<Result<>> TcpStream::write(ByteView first, ByteView second) {
    std::array<iovec, 2> regions{region(first), region(second)};
    if (!detail::spend_budget()) co_await yield_now();
    for (;;) {
        const Readiness readiness = writing(socket_.get());
        msghdr message{};
        message.msg_iov = regions.data();
        message.msg_iovlen = regions.size();
        const ssize_t count = ::sendmsg(socket_.get(), &message, MSG_NOSIGNAL);
        if (count < 0) {
            if (errno == EINTR) continue;
            if (errno != EAGAIN) co_return fail_system(errno);
            co_await readiness.changed();
            continue;
        }
        auto sent = static_cast<std::size_t>(count);
        for (iovec& part : regions) {
            const std::size_t gone = std::min(sent, part.iov_len);
            part.iov_base = static_cast<std::uint8_t*>(part.iov_base) + gone;
            part.iov_len -= gone;
            sent -= gone;
        }
        if (regions[0].iov_len + regions[1].iov_len == 0) co_return Result<>();
    }
}

Task<Result<>> TcpStream::send_file(std::shared_ptr<const platform::File> file, std::uint64_t offset,
                                    std::uint64_t length) {
    while (length > 0) {
        // sendfile copies from the page cache to the socket at once, but would hold this thread while it
        // waits for a disk. So what is not in memory yet is read on the blocking pool.
        std::uint64_t ready = std::min(length, file_window_size);
        if (!is_in_memory(*file, offset, ready)) {
            auto reading =
                spawn_blocking([file, offset, ready] { return read_into_memory(*file, offset, ready); });
            QV_CO_TRY(const auto outcome, co_await reading);
            QV_CO_TRY(outcome);
        }
        while (ready > 0) {
            const Readiness readiness = writing(socket_.get());
            auto position = static_cast<off_t>(offset);
            const ssize_t count = ::sendfile(socket_.get(), file->descriptor(), &position, ready);
            if (count == 0) co_return fail("the file is shorter than expected", ErrorKind::unexpected_end);
            if (count > 0) {
                offset += static_cast<std::uint64_t>(count);
                ready -= static_cast<std::uint64_t>(count);
                length -= static_cast<std::uint64_t>(count);
            } else if (errno == EAGAIN) {
                co_await readiness.changed();
            } else if (errno != EINTR) {
                co_return fail_system(errno);
            }
        }
        if (!detail::spend_budget()) co_await yield_now();
    }
    co_return Result<>();
}

Task<Result<>> TcpStream::finish() {
    if (::shutdown(socket_.get(), SHUT_WR) != 0) co_return fail_system(errno);
    co_return Result<>();
}

Task<> TcpStream::hung_up() {
    if (!detail::spend_budget()) co_await yield_now();
    for (;;) {
        const Readiness readiness = reading(socket_.get());
        pollfd state{socket_.get(), POLLRDHUP, 0};
        if (::poll(&state, 1, 0) == 1) co_return;
        co_await readiness.changed();
    }
}

// --- Listeners ------------------------------------------------------------------------------------

Result<TcpListener> TcpListener::bind(Endpoint at, const BindOptions& options) {
    QV_TRY(auto socket, bound_socket(at, SOCK_STREAM, options));
    if (::listen(socket.get(), listen_backlog) != 0)
        return fail(Error::from_system(errno).with_context("error listening"));
    QV_TRY(const Endpoint local, local_endpoint(socket.get()));
    return TcpListener(std::move(socket), local);
}

TcpListener::~TcpListener() {
    // A closed socket goes on listening for as long as another thread's epoll_wait looks at it.
    if (socket_) ::shutdown(socket_.get(), SHUT_RDWR);
}

Task<Result<TcpStream>> TcpListener::accept() {
    if (!detail::spend_budget()) co_await yield_now();
    for (;;) {
        const Readiness readiness = reading(socket_.get());
        SocketAddress peer;
        platform::Descriptor client(
            ::accept4(socket_.get(), peer.get(), &peer.size, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (client) {
            expect_events(client.get());
            co_return TcpStream(std::move(client), peer.endpoint());
        }
        switch (errno) {
            case EAGAIN: co_await readiness.changed(); break;
            // What has gone wrong with a single connection shows here too.
            case EINTR:
            case ECONNABORTED:
            case EPROTO:
            case ENOPROTOOPT:
            case EOPNOTSUPP:
            case ENETDOWN:
            case ENETUNREACH:
            case ENONET:
            case EHOSTDOWN:
            case EHOSTUNREACH: break;
            default: co_return fail_system(errno);
        }
    }
}

}  // namespace qv::net
