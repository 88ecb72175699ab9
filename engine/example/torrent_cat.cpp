// torrent_cat LINK FOLDER FILE_INDEX OFFSET [DHT_HOST:PORT ...]
//
// Writes one file of a torrent to standard output, from an offset on, while it downloads into the folder.
// LINK is a magnet link or the URL of a .torrent file. The DHT is joined through the hosts named.
#include <cstdio>

#include "base/numbers.h"
#include "engine/torrent/session/session.h"

using namespace qv;

static net::Task<Result<>> cat(std::string link, std::string folder, std::size_t file, std::int64_t offset,
                               std::vector<std::string> dht_hosts) {
    const engine::EngineSessionOptions session_options{
        .listen = engine::ListenSettings(), .dht = engine::DhtSettings{.bootstrap_addresses = dht_hosts}};
    const engine::TorrentAddOptions add_options{.allow_overwrite = true};
    QV_CO_TRY(const auto session, co_await engine::session_create(folder, session_options));
    QV_CO_TRY(const auto added, co_await session->add_torrent(link, add_options));
    QV_CO_TRY(co_await added.torrent->wait_until_initialized());
    QV_CO_TRY(auto stream, co_await added.torrent->open_torrent_file_stream(file));
    QV_CO_TRY(stream.seek(offset));
    while (stream.position() < stream.length()) {
        QV_CO_TRY(const Bytes bytes, co_await stream.read(256 * 1024));
        if (std::fwrite(bytes.data(), 1, bytes.size(), stdout) != bytes.size()) co_return fail_system(errno);
    }
    co_return Result<>();
}

int main(int count, char** arguments) {
    const auto file = count >= 5 ? parse_number<std::size_t>(arguments[3]) : std::nullopt;
    const auto offset = count >= 5 ? parse_number<std::int64_t>(arguments[4]) : std::nullopt;
    const Result<> done = file && offset
                              ? net::block_on(cat(arguments[1], arguments[2], *file, *offset,
                                                  {arguments + 5, arguments + count}))
                              : fail("usage: torrent_cat LINK FOLDER FILE_INDEX OFFSET [DHT_HOST:PORT ...]");
    if (!done) std::fprintf(stderr, "%s\n", done.error().message().c_str());
    return done ? 0 : 1;
}
