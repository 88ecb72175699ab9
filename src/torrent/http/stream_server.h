// The HTTP server on 127.0.0.1 from which mpv and FFmpeg read the files of open torrents:
//
//     http://127.0.0.1:PORT/t/INFO_HASH/FILE_INDEX/FILE_NAME
//
// Programs of other users of the machine get a 403.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"
#include "net/http_server.h"
#include "src/torrent/state/open_torrents.h"

namespace qv::torrent {

class StreamServer {
public:
    // On this port where it is free, since mpv keeps the place in a film under its address.
    static Result<std::unique_ptr<StreamServer>> start(std::shared_ptr<OpenTorrents> torrents,
                                                       std::uint16_t usual_port = 0);
    StreamServer(net::TcpListener listener, std::shared_ptr<OpenTorrents> torrents);

    // Closes the port. Bodies that are being sent go on, and further requests on open connections get a 503
    // that closes them. Destroying the server instead ends everything at once.
    static void retire(std::unique_ptr<StreamServer> server);

    std::uint16_t port() const { return local_.port; }

private:
    static net::Task<> drain(std::unique_ptr<StreamServer> server);

    std::shared_ptr<std::atomic<bool>> retired_ = std::make_shared<std::atomic<bool>>(false);
    const Endpoint local_;
    net::HttpServer http_;
};

// `path` is the file's path in the torrent.
std::string stream_address(std::uint16_t port, std::string_view key, std::uint64_t index,
                           std::string_view path);

// Whether it is an address of the stream server on this port.
bool is_stream_address(std::string_view address, std::uint16_t port);

}  // namespace qv::torrent
