// How fast a large file leaves the HTTP server on this machine, beside nginx (package nginx-light) with the
// same file, and how much memory either takes. Then the same for a body that is made while it is sent, and
// for many small answers, and for a torrent's complete file from the stream server, and for the file as the
// server that casts sends it.
//
//     build/release/http_benchmark [MEGABYTES]
#include <arpa/inet.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/url.h"
#include "net/http_server.h"
#include "net/runtime.h"
#include "src/cast/server/media_server.h"
#include "src/torrent/http/stream_server.h"
#include "tests/support/engine_session.h"

using namespace qv;
using namespace qv::net;

namespace {

namespace fs = std::filesystem;
using Seconds = std::chrono::duration<double>;

// Gone with this program, however it ends.
struct Leftovers {
    fs::path folder;
    std::vector<pid_t> servers;

    ~Leftovers() {
        for (const pid_t server : servers) ::kill(server, SIGTERM);
        while (::wait(nullptr) > 0) {
        }
        std::error_code ignored;
        fs::remove_all(folder, ignored);
    }
} leftovers;

[[noreturn]] void give_up(std::string_view why) {
    fmt::print("{}\n", why);
    std::exit(1);
}

int connect_to(std::uint16_t port) {
    int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    for (int tries = 0; tries < 300; ++tries) {
        if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
            return socket;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    give_up("the server does not answer");
}

// Reads one answer and returns the number of its bytes, the head included.
std::uint64_t fetch(int socket, std::string_view path, std::uint64_t body) {
    const std::string request = fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\n\r\n", path);
    if (::send(socket, request.data(), request.size(), MSG_NOSIGNAL) < 0) give_up("the server hung up");
    static thread_local std::vector<char> buffer(256 * 1024);
    std::uint64_t count = 0;
    while (count < body) {
        const ssize_t got = ::recv(socket, buffer.data(), buffer.size(), 0);
        if (got <= 0) give_up("the answer broke off");
        if (count == 0) {
            const char* end = static_cast<const char*>(
                ::memmem(buffer.data(), static_cast<std::size_t>(got), "\r\n\r\n", 4));
            if (end == nullptr || std::memcmp(buffer.data(), "HTTP/1.1 200", 12) != 0) give_up("odd answer");
            body += static_cast<std::uint64_t>(end - buffer.data()) + 4;
        }
        count += static_cast<std::uint64_t>(got);
    }
    return count;
}

// Megabytes a second over so many connections at once, each reading the whole body `times` times.
double throughput(std::uint16_t port, std::string_view path, std::uint64_t size, int connections, int times) {
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::jthread> threads;
    for (int i = 0; i < connections; ++i) {
        threads.emplace_back([=] {
            const int socket = connect_to(port);
            for (int n = 0; n < times; ++n) fetch(socket, path, size);
            ::close(socket);
        });
    }
    threads.clear();
    const Seconds took = std::chrono::steady_clock::now() - start;
    return static_cast<double>(size) * connections * times / 1e6 / took.count();
}

// The most memory a process and its children have taken so far, without pages of files.
double megabytes_of(pid_t process) {
    double total = 0;
    for (const auto& entry : fs::directory_iterator("/proc")) {
        std::ifstream stat(entry.path() / "status");
        long own = 0, parent = 0, anonymous = 0;
        for (std::string line; std::getline(stat, line);) {
            std::sscanf(line.c_str(), "Pid: %ld", &own);
            std::sscanf(line.c_str(), "PPid: %ld", &parent);
            std::sscanf(line.c_str(), "RssAnon: %ld", &anonymous);
        }
        if (own == process || parent == process) total += static_cast<double>(anonymous) / 1024;
    }
    return total;
}

struct Server {
    pid_t process;
    std::uint16_t port;
};

// Our server in a process of its own, so that its memory can be told from the client's.
Server start_ours(const fs::path& file, std::uint64_t size) {
    int answer[2];
    if (::pipe(answer) != 0) give_up("no pipe");
    const pid_t process = ::fork();
    if (process == 0) {
        auto opened = std::make_shared<const platform::File>(
            platform::File::open(file, platform::OpenFor::reading).value());
        HttpServer server(TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value(),
                          [=](IncomingRequest request) -> Task<Result<HttpAnswer>> {
                              if (request.target == "/small") co_return HttpAnswer{.body = "hello"};
                              if (request.target == "/large")
                                  co_return HttpAnswer{.body = HttpFile{opened, 0, size}};
                              auto read = [](std::span<std::uint8_t> buffer) -> Task<Result<std::size_t>> {
                                  std::memset(buffer.data(), 'x', buffer.size());
                                  co_return buffer.size();
                              };
                              co_return HttpAnswer{.body = HttpStream{std::move(read), size}};
                          });
        const std::uint16_t port = server.local().port;
        if (::write(answer[1], &port, sizeof port) != sizeof port) ::_exit(1);
        for (;;) ::pause();
    }
    leftovers.servers.push_back(process);
    std::uint16_t port = 0;
    if (::read(answer[0], &port, sizeof port) != sizeof port) give_up("our server did not start");
    return {process, port};
}

Server start_nginx(const fs::path& folder) {
    // nginx cannot choose a free port by itself, so one is found for it.
    const std::uint16_t port = TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value().local().port;
    const fs::path settings = folder / "nginx.conf";
    std::ofstream(settings) << fmt::format(
        R"(daemon off; worker_processes 2; pid {0}/pid; error_log {0}/errors; user root;
events {{ worker_connections 64; }}
http {{ access_log off; sendfile on; tcp_nopush on; keepalive_requests 1000000;
client_body_temp_path {0}/1; proxy_temp_path {0}/2; fastcgi_temp_path {0}/3; uwsgi_temp_path {0}/4; scgi_temp_path {0}/5;
server {{ listen 127.0.0.1:{1}; root {0}; location /small {{ return 200 hello; }} }} }})",
        folder.string(), port);
    const pid_t process = ::fork();
    if (process == 0) {
        const int errors = ::open((folder / "errors").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600);
        ::dup2(errors, STDERR_FILENO);
        ::execl("/usr/sbin/nginx", "nginx", "-c", settings.c_str(), "-p", folder.c_str(), nullptr);
        constexpr std::string_view advice = "nginx does not start: install the package nginx-light\n";
        (void)!::write(STDOUT_FILENO, advice.data(), advice.size());
        ::_exit(1);
    }
    leftovers.servers.push_back(process);
    return {process, port};
}

double torrent_throughput(std::uint64_t size) {
    const test::Seeder seeder(test::TestTorrent({.length = size, .piece_length = 1 << 20}));
    const auto torrents = std::make_shared<torrent::OpenTorrents>();
    torrents->replace_session(seeder.session);
    torrents->open(seeder.torrent);
    const auto server = torrent::StreamServer::start(torrents).value();
    return throughput(server->port(), fmt::format("/t/{}/0", seeder.torrent->info_hash().hex()), size, 1, 4);
}

double cast_throughput(const fs::path& file, std::uint64_t size) {
    cast::MediaServer server(nullptr);
    auto item = cast::file_item(*std::make_shared<cast::CastCache>(file.parent_path()), file, false).value();
    const auto served =
        server.serve_to_device(cast::LoadQueue().take_ticket(), IpAddress::loopback_v4(), std::move(item));
    const Url url = Url::parse(served.value().url).value();
    return throughput(url.port().value_or(0), url.path(), size, 1, 4);
}

}  // namespace

int main(int count, char** words) {
    const std::uint64_t size = (count > 1 ? std::stoull(words[1]) : 512) * 1'000'000;
    std::string pattern = fs::temp_directory_path() / "http-benchmark-XXXXXX";
    const fs::path folder = leftovers.folder = ::mkdtemp(pattern.data());
    {
        std::ofstream file(folder / "large", std::ios::binary);
        const std::string piece(1'000'000, 'x');
        for (std::uint64_t written = 0; written < size; written += piece.size()) file << piece;
    }
    const Server ours = start_ours(folder / "large", size);
    const Server nginx = start_nginx(folder);

    fmt::print("{:34}{:>12}{:>12}\n", "", "ours", "nginx");
    auto row = [](std::string_view what, double mine, double theirs) {
        fmt::print("{:34}{:>12.0f}{:>12.0f}\n", what, mine, theirs);
    };
    for (int connections : {1, 4}) {
        throughput(ours.port, "/large", size, 1, 1);  // both find the file in memory
        throughput(nginx.port, "/large", size, 1, 1);
        row(fmt::format("file, {} connection{}, MB/s", connections, connections > 1 ? "s" : ""),
            throughput(ours.port, "/large", size, connections, 4),
            throughput(nginx.port, "/large", size, connections, 4));
    }
    row("a torrent's file, MB/s", torrent_throughput(size), throughput(nginx.port, "/large", size, 1, 4));
    row("a file that is cast, MB/s", cast_throughput(folder / "large", size),
        throughput(nginx.port, "/large", size, 1, 4));
    row("small answers, 4 connections, 1/s", throughput(ours.port, "/small", 5, 4, 50'000) * 1e6 / 5,
        throughput(nginx.port, "/small", 5, 4, 50'000) * 1e6 / 5);
    fmt::print("{:34}{:>12.0f}\n", "made while sent, MB/s", throughput(ours.port, "/made", size, 1, 4));
    fmt::print("{:34}{:>12.1f}{:>12.1f}\n", "memory of its own, MB", megabytes_of(ours.process),
               megabytes_of(nginx.process));
}
