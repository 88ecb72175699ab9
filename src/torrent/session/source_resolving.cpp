#include "src/torrent/session/source_resolving.h"

#include "base/text.h"
#include "engine/torrent/formats/magnet.h"
#include "engine/torrent/session/session.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/media/media_source.h"
#include "src/torrent/session/tracker_seeding.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view magnet_scheme = "magnet:";
constexpr auto listing_timeout = 90s;

Result<TorrentDocument> read_torrent_file(const std::filesystem::path& path) {
    QV_TRY(const std::string bytes, platform::read_file(path, max_torrent_file_size));
    return with_context(TorrentDocument::parse(Bytes(bytes.begin(), bytes.end())), "not a torrent file");
}

// Has the engine download the file, or ask peers, without adding anything.
net::Task<Result<TorrentDocument>> list_through_session(SessionPtr session, std::string address,
                                                        std::vector<Endpoint> peers) {
    const engine::TorrentAddOptions options{.list_only = true, .initial_peers = std::move(peers)};
    const auto deadline = net::time_after(listing_timeout);
    auto listed = co_await net::with_deadline(deadline, session->add_torrent(std::move(address), options));
    if (!listed && net::now() >= deadline) co_return fail("resolve_timeout", ErrorKind::timed_out);
    if (!listed) co_return fail(listed.error());
    co_return co_await net::on_pool(TorrentDocument::parse, std::move(listed->listing.value().torrent_bytes));
}

net::Task<Result<ResolvedSource>> resolve_magnet(std::string link, RunningSession running, std::string proxy,
                                                 std::filesystem::path default_dir) {
    ResolvedSource resolved{.kind = SourceKind::magnet};
    // The engine says what is wrong with a link that names no info hash.
    if (const auto magnet = engine::Magnet::parse(link); magnet && magnet->info_hash) {
        resolved.trackers = magnet->trackers;
        if (auto kept = co_await net::on_pool(read_kept_metainfo, default_dir, *magnet->info_hash)) {
            resolved.document = *std::move(kept);
            resolved.is_kept = true;
            co_return resolved;
        }
        const SeedingRequest request{
            .info_hash = *magnet->info_hash,
            .trackers = magnet->trackers,
            .listen_port = running.session->listen_address().value_or(Endpoint()).port,
            .proxy = std::move(proxy),
            .device = running.bind_interface.value_or("")};
        resolved.peers = co_await seed_peers_from_trackers(request);
    }
    auto listed = co_await list_through_session(running.session, link, resolved.peers);
    // A search asks each peer only once, and the one that has the metainfo may just have been busy.
    if (!listed && listed.error().kind() == ErrorKind::timed_out) {
        listed = co_await list_through_session(running.session, link, resolved.peers);
    }
    QV_CO_TRY(resolved.document, std::move(listed));
    co_return resolved;
}

}  // namespace

net::Task<Result<ResolvedSource>> resolve_source(std::string source, RunningSession running,
                                                 std::string proxy, std::filesystem::path default_dir) {
    source = std::string(trim(source));
    if (starts_with_ignoring_ascii_case(source, magnet_scheme)) {
        source.replace(0, magnet_scheme.size(), magnet_scheme);
        co_return co_await resolve_magnet(source, running, proxy, default_dir);
    }
    ResolvedSource resolved;
    // A file whose name is not UTF-8 comes as a "file://" address.
    if (const auto path = media::path_of_source(source)) {
        QV_CO_TRY(resolved.document, co_await net::on_pool(read_torrent_file, *path));
    } else {
        resolved.kind = SourceKind::address;
        QV_CO_TRY(resolved.document, co_await list_through_session(running.session, source, resolved.peers));
    }
    co_return resolved;
}

}  // namespace qv::torrent
