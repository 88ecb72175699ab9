#include "engine/dht/dht.h"

#include "base/numbers.h"
#include "base/text.h"
#include "engine/dht/dht_error.h"
#include "engine/dht/dht_log.h"
#include "engine/dht/lookup.h"
#include "engine/dht/state_file.h"
#include "engine/dht/worker.h"
#include "engine/dualstack_sockets/sockets.h"
#include "net/named_task.h"
#include "platform/environment.h"

namespace qv::dht {

namespace {

constexpr std::chrono::milliseconds default_dump_interval = std::chrono::minutes(1);

std::optional<std::uint32_t> configured_queries_per_second() {
    const auto text = platform::environment_text("DHT_QUERIES_PER_SECOND");
    if (!text) return std::nullopt;
    const auto rate = parse_number<std::uint64_t>(*text);
    if (!rate || *rate < DhtNode::refills_per_second) {
        platform::log_warn(log_target, "{}",
                           rate ? "refill amount cannot be zero" : "couldn't parse DHT_QUERIES_PER_SECOND");
        return std::nullopt;
    }
    return std::min<std::uint64_t>(*rate, std::numeric_limits<std::uint32_t>::max());
}

// The port of last time is only a preference: a second program that shares the state file may hold it.
Result<net::UdpSocket> bind_socket(const DhtConfig& config, std::uint16_t last_port) {
    const auto bind = [&](std::uint16_t port) {
        const IpAddress address = config.ipv4_only ? IpAddress::any_v4() : IpAddress::any_v6();
        return sockets::bind_dualstack_udp_socket({address, port},
                                                  {.device = config.bind_device, .request_dualstack = true});
    };
    if (config.port) return bind(*config.port);
    auto socket = bind(last_port);
    return socket || last_port == 0 ? std::move(socket) : bind(0);
}

Result<std::shared_ptr<DhtNode>> start_node(const DhtConfig& config, std::optional<StoredDht> stored) {
    auto socket = bind_socket(config, stored ? stored->listen_address.port : 0);
    if (!socket) return fail(errors::bind(socket.error()));
    platform::log_info(log_target, "DHT listening on {}", socket->local().text());

    DhtState state = stored ? std::move(stored->state) : DhtState::fresh(generate_client_id(), net::now());
    platform::log_info(log_target, "starting up DHT with peer id {}", state.table_v4.id().hex());

    DhtNode::Settings settings{.listen_address = socket->local(), .cancel = config.cancel};
    if (const auto rate = configured_queries_per_second()) settings.queries_per_second = *rate;
    net::Queue<Outgoing> outgoing;
    auto node = std::make_shared<DhtNode>(std::move(state), std::move(settings), std::move(outgoing.sender));
    net::spawn_named(
        log_target, "dht", config.cancel,
        run_dht_worker(node, *std::move(socket), std::move(outgoing.receiver), config.bootstrap_hosts));
    return node;
}

net::Task<> search_both_families(std::shared_ptr<DhtNode> node, PeerSearch search) {
    co_await net::join(get_peers_lookup(node, search, Family::v4),
                       get_peers_lookup(node, search, Family::v6));
}

}  // namespace

Result<std::shared_ptr<DhtNode>> create_dht_node(const DhtConfig& config) {
    return start_node(config, std::nullopt);
}

net::Task<Result<std::shared_ptr<DhtNode>>> load_dht_state(DhtPersistence persistence, DhtConfig config) {
    if (!persistence.file) {
        QV_CO_TRY(persistence.file, default_dht_state_path());
    }
    const std::filesystem::path file = *persistence.file;
    platform::log_info(log_target, "will store DHT routing table periodically filename={}",
                       qv::quoted(std::string_view(file.native())));

    auto reading = net::spawn_blocking([file, now = net::now()] { return read_state_file(file, now); });
    QV_CO_TRY(auto read, co_await reading);
    QV_CO_TRY(auto stored, std::move(read));
    QV_CO_TRY(auto node, start_node(config, std::move(stored)));
    net::spawn_named(
        log_target, "dht_persistence", config.cancel,
        dump_dht_state_task(node, file, persistence.dump_interval.value_or(default_dump_interval)));
    co_return node;
}

DhtPeerStream get_peers(std::shared_ptr<DhtNode> node, const Id160& info_hash,
                        std::optional<std::uint16_t> announce_port) {
    net::Queue<Endpoint> peers;
    const net::CancelToken cancel = node->settings().cancel;
    auto search = search_both_families(std::move(node), {info_hash, announce_port, std::move(peers.sender)});
    return {std::move(peers.receiver),
            net::AbortOnDrop(net::spawn_named(log_target, "get_peers", cancel, std::move(search)))};
}

}  // namespace qv::dht
