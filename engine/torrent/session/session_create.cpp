// Builds a session from its options, step by step. Whatever a failed step leaves running ends with the token.
#include <algorithm>

#include "engine/dualstack_sockets/sockets.h"
#include "engine/torrent/discovery/port_forwarding.h"
#include "engine/torrent/ip_ranges/load_blocklist.h"
#include "engine/torrent/session/add_torrent.h"
#include "engine/torrent/session/peer_listener.h"
#include "engine/torrent/session/session.h"
#include "engine/torrent/session/session_log.h"
#include "engine/torrent/session_persistence/stored_bitfields.h"
#include "engine/torrent/storage/filesystem_storage.h"
#include "engine/torrent/utp/utp_socket.h"
#include "net/named_task.h"
#include "net/on_pool.h"
#include "platform/folders.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

// What trackers are told by a session that accepts no connections.
constexpr std::uint16_t placeholder_announce_port = 4240;

struct Listeners {
    std::optional<net::TcpListener> tcp;
    std::shared_ptr<UtpTransport> utp;
    std::optional<Endpoint> address;
    std::optional<std::uint16_t> announce_port;
};

// "socks5://name:password@host:1080" -> "socks5://***@host:1080", also when it is not a valid URL.
std::string mask_login(const std::string& url) {
    const std::size_t at = url.rfind('@');
    if (at == std::string::npos) return url;
    const std::size_t scheme_end = url.find(':');
    const bool has_scheme = scheme_end < at && url.substr(scheme_end).starts_with("://");
    return (has_scheme ? url.substr(0, scheme_end + 3) : "") + "***" + url.substr(at);
}

net::Task<Result<IpRangeSet>> load_list(std::string name, std::string url) {
    platform::log_info(session_log_target, "loading p2p {} url={}", name, mask_login(url));
    auto list = co_await load_blocklist(url);
    if (list) platform::log_info(session_log_target, "loaded {} len={}", name, list->size());
    co_return with_context(std::move(list), "error reading " + name + " from " + mask_login(url));
}

Result<std::filesystem::path> store_folder(const PersistenceSettings& settings) {
    if (settings.folder) return *settings.folder;
    if (const auto cache = platform::local_folder()) return *cache / "tavex" / "session";
    return fail("cannot determine project directory for com.tavex.session", ErrorKind::not_found);
}

net::Task<> run_speed_estimator_task(std::shared_ptr<SessionServices> services) {
    SessionStatistics& stats = services->stats;
    for (net::Interval seconds(1s);;) {
        co_await seconds.tick();
        stats.download_speed.add_sample(stats.fetched_bytes, net::now());
        stats.upload_speed.add_sample(stats.uploaded_bytes, net::now());
    }
}

class SessionBuilder {
public:
    explicit SessionBuilder(EngineSessionOptions options)
        : options_(std::move(options)), token_(options_.cancellation_token.value_or(net::CancelToken())) {}

    net::Task<Result<std::shared_ptr<EngineSession>>> build(std::filesystem::path output_folder) {
        net::CancelGuard guard(token_);
        if (options_.disable_upload) platform::log_warn(session_log_target, "uploading disabled");
        QV_CO_TRY(resolve_device());
        QV_CO_TRY(with_context(open_listeners(), "error starting listeners"));
        QV_CO_TRY(make_services());
        QV_CO_TRY(const auto http_client, make_http_client());
        QV_CO_TRY(const auto table, co_await open_table());
        QV_CO_TRY(co_await load_peer_filter());
        QV_CO_TRY(PeerFinder finder, co_await start_peer_finder(http_client, table));

        const auto core = std::make_shared<const SessionCore>(
            services_, table, std::move(finder), http_client, listeners_.address,
            torrent_defaults(std::move(output_folder)),
            options_.default_storage_factory ? options_.default_storage_factory
                                             : std::make_shared<FilesystemStorageFactory>());
        start_tasks(core);
        const bool all_paused = options_.persistence && options_.persistence->restore_paused;
        QV_CO_TRY(co_await restore_stored_torrents(core, all_paused));
        co_return std::make_shared<EngineSession>(core, std::move(guard));
    }

private:
    std::string device_name() const { return options_.bind_device_name.value_or(""); }

    Result<> resolve_device() {
        if (!options_.bind_device_name) return {};
        QV_TRY(device_, with_context(sockets::resolve_bind_device(device_name()),
                                     "error creating bind device " + device_name()));
        return {};
    }

    Result<> open_listeners() {
        if (!options_.listen) return {};
        const ListenSettings& settings = *options_.listen;
        Endpoint address = settings.listen_address;
        if (settings.ipv4_only && address.address == IpAddress::any_v6())
            address.address = IpAddress::any_v4();
        const sockets::BindOptions binding{.device = device_, .request_dualstack = !settings.ipv4_only};

        if (settings.mode != ListenMode::utp_only) {
            QV_TRY(listeners_.tcp, with_context(sockets::bind_dualstack_tcp_listener(address, binding),
                                                "error starting TCP listener"));
            address = listeners_.tcp->local();
            platform::log_info(session_log_target, "Listening on TCP {} for incoming peer connections",
                               address.text());
        }
        if (settings.mode != ListenMode::tcp_only) {
            listeners_.utp = open_utp_socket(address, binding);
            if (listeners_.utp) address = listeners_.utp->local();
        }
        listeners_.address = address;
        listeners_.announce_port = settings.announce_port;
        if (!settings.announce_port && !address.address.is_loopback() && address.port != 0) {
            listeners_.announce_port = address.port;
        }
        return {};
    }

    // Null when the port is taken: the session goes on without uTP.
    std::shared_ptr<UtpTransport> open_utp_socket(const Endpoint& address,
                                                  const sockets::BindOptions& binding) const {
        auto socket = sockets::bind_dualstack_udp_socket(address, binding);
        if (!socket) {
            platform::log_error(session_log_target, "Error listening on UDP {}: {}", address.text(),
                                socket.error().message());
            return nullptr;
        }
        platform::log_info(session_log_target, "Listening on UDP {} for incoming uTP peer connections",
                           socket->local().text());
        return make_utp_socket(*std::move(socket), token_.child());
    }

    Result<std::shared_ptr<StreamConnector>> make_connector() const {
        StreamConnector::Options transports{.bind_device = device_name(),
                                            .utp = listeners_.utp,
                                            .tcp_enabled = options_.connect.enable_tcp,
                                            .ipv4_only = options_.ipv4_only};
        if (const auto& url = options_.connect.proxy_url) {
            QV_TRY(transports.proxy,
                   with_context(parse_socks_proxy_url(*url), "error parsing proxy url " + mask_login(*url)));
        }
        if (!transports.tcp_enabled && !transports.proxy && !transports.utp) {
            return fail(Error("no way to connect to peers, enable TCP, uTP or socks proxy")
                            .with_context("error creating stream connector"));
        }
        return std::make_shared<StreamConnector>(std::move(transports));
    }

    Result<> make_services() {
        QV_TRY(services_->connector, make_connector());
        services_->peer_id = options_.peer_id.value_or(generate_client_id());
        services_->client_name = options_.http_user_agent;
        services_->token = token_;
        services_->ipv4_only = options_.ipv4_only;
        services_->rate_limits.download.set_limit(options_.download_limit);
        services_->rate_limits.upload.set_limit(options_.upload_limit);
        const std::size_t job_limit = std::max<std::size_t>(options_.blocking_job_limit, 1);
        services_->stream_permits = net::Semaphore(job_limit);
        services_->disks.set_limits(job_limit, options_.concurrent_init_limit);
        return {};
    }

    Result<net::HttpClient> make_http_client() const {
        net::HttpClientSettings settings;
        settings.user_agent = options_.http_user_agent;
        settings.proxy = options_.connect.proxy_url.value_or("");
        settings.device = device_name();
        settings.judge_redirect = [](const Url& next, std::span<const Url> /*earlier*/) {
            return next.scheme() == "magnet" ? net::RedirectStep::stop : net::RedirectStep::follow;
        };
        return with_context(net::HttpClient::create(std::move(settings)),
                            "error creating socks5 proxy for HTTP");
    }

    net::Task<Result<std::shared_ptr<TorrentTable>>> open_table() {
        if (!options_.persistence) co_return std::make_shared<TorrentTable>(std::nullopt, token_);
        constexpr const char* failed = "error initializing session persistence store";
        QV_CO_TRY(const auto folder, with_context(store_folder(*options_.persistence), failed));
        auto open = [folder] {
            return with_context(JsonSessionPersistenceStore::open(folder),
                                "error initializing JsonSessionPersistenceStore");
        };
        auto store = co_await net::on_pool(std::move(open));
        if (!store) co_return fail(store.error().with_context(failed));
        if (options_.fastresume) {
            services_->bitfield_factory = std::make_shared<StoredBitfields>(folder);
        }
        co_return std::make_shared<TorrentTable>(*std::move(store), token_);
    }

    net::Task<Result<>> load_peer_filter() {
        PeerFilter& filter = services_->peer_filter;
        if (options_.blocklist_url) {
            QV_CO_TRY(filter.blocklist, co_await load_list("blocklist", *options_.blocklist_url));
        }
        if (options_.allowlist_url) {
            QV_CO_TRY(filter.allowlist, co_await load_list("allowlist", *options_.allowlist_url));
        }
        co_return Result<>();
    }

    net::Task<Result<std::shared_ptr<dht::DhtNode>>> start_dht(DhtSettings settings) const {
        const dht::DhtConfig config{.bootstrap_hosts = settings.bootstrap_addresses,
                                    .port = settings.port,
                                    .ipv4_only = options_.ipv4_only,
                                    .bind_device = device_,
                                    .cancel = token_.child()};
        if (!settings.persistence)
            co_return with_context(dht::create_dht_node(config), "error initializing DHT");
        auto node = co_await dht::load_dht_state(*settings.persistence, config);
        co_return with_context(std::move(node), "error initializing persistent DHT");
    }

    Result<std::shared_ptr<TrackerClient>> start_tracker_client(const net::HttpClient& http_client) const {
        const Endpoint any_port{IpAddress::any_v6()};
        auto socket =
            sockets::bind_dualstack_udp_socket(any_port, {.device = device_, .request_dualstack = true});
        if (!socket) {
            return fail(socket.error()
                            .with_context("error creating UDP socket at " + any_port.text())
                            .with_context("error creating UDP tracker client"));
        }
        return std::make_shared<TrackerClient>(
            services_->peer_id, listeners_.announce_port.value_or(placeholder_announce_port), http_client,
            UdpTrackerClient::start(*std::move(socket), token_), token_);
    }

    // Null after a failure: the session goes on without it.
    std::shared_ptr<LocalDiscovery> start_local_discovery() const {
        auto discovery = LocalDiscovery::start(device_, token_);
        if (discovery) return *std::move(discovery);
        platform::log_warn(session_log_target, "error starting local service discovery: {}",
                           discovery.error().message());
        return nullptr;
    }

    net::Task<Result<PeerFinder>> start_peer_finder(net::HttpClient http_client,
                                                    std::shared_ptr<TorrentTable> table) const {
        PeerFinder finder{.session_trackers = options_.trackers,
                          .announce_port = listeners_.announce_port,
                          .table = table,
                          .token = token_};
        if (options_.dht) {
            QV_CO_TRY(finder.dht, co_await start_dht(*options_.dht));
        }
        if (!options_.disable_trackers) {
            QV_CO_TRY(finder.tracker_client, start_tracker_client(http_client));
        }
        if (!options_.disable_local_service_discovery) finder.lsd = start_local_discovery();
        co_return finder;
    }

    TorrentOptions torrent_defaults(std::filesystem::path output_folder) const {
        return {.output_folder = std::move(output_folder),
                .live_peer_limit = options_.default_peer_limit,
                .peer_connection =
                    options_.connect.peer_connection.applied_to({.mse_mode = options_.encryption_policy}),
                .upload_disabled = options_.disable_upload};
    }

    void start_tasks(const std::shared_ptr<const SessionCore>& core) {
        const auto start = [&](const char* name, auto task) {
            net::spawn_named(std::string(session_log_target), name, token_, std::move(task));
        };
        start("speed_estimator", run_speed_estimator_task(services_));
        if (!options_.listen) return;
        const std::size_t max_pending = options_.listen->max_pending_incoming;
        if (listeners_.tcp)
            start("tcp_listen", run_tcp_listener(core, *std::move(listeners_.tcp), max_pending));
        if (listeners_.utp) start("utp_listen", run_utp_listener(core, listeners_.utp, max_pending));
        if (const auto port = listeners_.announce_port; port && options_.listen->enable_port_forwarding) {
            platform::log_info(session_log_target, "starting UPnP port forwarder port={}", *port);
            start("upnp_forward", forward_port(*port, device_name()));
        }
    }

    const EngineSessionOptions options_;
    const net::CancelToken token_;
    const std::shared_ptr<SessionServices> services_ = std::make_shared<SessionServices>();
    std::optional<sockets::BindDevice> device_;
    Listeners listeners_;
};

}  // namespace

net::Task<Result<std::shared_ptr<EngineSession>>> session_create(std::filesystem::path output_folder,
                                                                 EngineSessionOptions options) {
    SessionBuilder builder(std::move(options));
    co_return co_await builder.build(std::move(output_folder));
}

}  // namespace qv::engine
