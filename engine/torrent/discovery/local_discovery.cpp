#include "engine/torrent/discovery/local_discovery.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>

#include "engine/torrent/discovery/lsd_message.h"
#include "net/named_task.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "tavex::lsd";
constexpr std::uint16_t lsd_port = 6771;
constexpr IpAddress group_v4{239, 192, 152, 143};
constexpr IpAddress group_v6(  // ff15::efc0:988f
    std::array<std::uint8_t, 16>{0xff, 0x15, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xef, 0xc0, 0x98, 0x8f});
constexpr auto announce_period = 5min;
constexpr auto min_answer_period = 1min;
constexpr std::size_t max_message_size = 1500;
constexpr std::size_t max_waiting_peers = 64;

}  // namespace

Result<std::shared_ptr<LocalDiscovery>> LocalDiscovery::start(
    const std::optional<sockets::BindDevice>& device, const net::CancelToken& token) {
    const sockets::MulticastGroups groups{.v4 = {group_v4, lsd_port}, .site_local = {group_v6, lsd_port}};
    QV_TRY(auto socket,
           with_context(sockets::MulticastSocket::create({IpAddress::any_v6(), lsd_port}, groups, device),
                        "error binding LSD socket"));
    auto discovery = std::make_shared<LocalDiscovery>(std::move(socket));
    net::spawn_named(std::string(log_target), "lsd", token, receive_announcements(discovery));
    return discovery;
}

LocalDiscovery::LocalDiscovery(sockets::MulticastSocket socket)
    : socket_(std::move(socket)), cookie_(fmt::format("{:08x}", platform::random_number<std::uint32_t>())) {}

net::Task<> LocalDiscovery::search(std::shared_ptr<LocalDiscovery> self, Id160 info_hash,
                                   std::optional<std::uint16_t> announce_port, net::Sender<Endpoint> peers) {
    auto listening = self->pass_on_peers(info_hash, announce_port, std::move(peers));
    if (announce_port) {
        // In order, so that the first announcement's answers find the search registered.
        co_await net::race_in_order(std::move(listening),
                                    self->announce_periodically(info_hash, *announce_port));
    } else {
        co_await std::move(listening);
    }
}

net::Task<> LocalDiscovery::pass_on_peers(Id160 info_hash, std::optional<std::uint16_t> announce_port,
                                          net::Sender<Endpoint> peers) {
    net::Queue<Endpoint> heard(max_waiting_peers);
    searches_.with([&](auto& searches) {
        searches.remove_if([](const Search& search) { return search.heard.is_closed(); });
        searches.push_back(Search{info_hash, std::move(heard.sender)});
    });
    auto next_answer = net::now();
    while (const auto peer = co_await heard.receiver.receive()) {
        co_await peers.send(*peer);
        if (!announce_port || net::now() < next_answer) continue;
        next_answer = net::time_after(min_answer_period);
        co_await answer(*peer, info_hash, *announce_port);
    }
}

net::Task<> LocalDiscovery::announce_periodically(Id160 info_hash, std::uint16_t port) {
    const LsdMessage message{port, {info_hash}, cookie_};
    const auto encode = [&message](const sockets::MulticastTarget& to) { return message.encode(to.group); };
    for (;;) {
        co_await socket_.send_to_all(encode);
        co_await net::sleep_for(announce_period);
    }
}

net::Task<> LocalDiscovery::answer(Endpoint peer, Id160 info_hash, std::uint16_t port) {
    const LsdMessage message{port, {info_hash}, cookie_};
    for (const sockets::MulticastTarget& target : socket_.targets_for_reply(peer)) {
        const auto sent = co_await socket_.send(target, message.encode(target.group));
        if (!sent) platform::log_debug(log_target, "error answering: {}", sent.error().message());
    }
}

net::Task<> LocalDiscovery::receive_announcements(std::shared_ptr<LocalDiscovery> self) {
    std::array<std::uint8_t, max_message_size> buffer;
    for (;;) {
        const auto datagram = co_await self->socket_.receive(buffer);
        if (!datagram) {
            platform::log_debug(log_target, "error receiving: {}", datagram.error().message());
            continue;
        }
        // Our dialling would tell a stranger which torrents run here.
        if (!self->socket_.is_on_link(datagram->from.address)) continue;
        const auto message = LsdMessage::parse(ByteView(buffer).text().substr(0, datagram->size));
        if (!message || message->cookie == self->cookie_) continue;

        const Endpoint peer{datagram->from.address, message->port, datagram->from.scope};
        self->searches_.with([&](const auto& searches) {
            for (const Search& search : searches) {
                if (std::ranges::count(message->info_hashes, search.info_hash) > 0) search.heard.push(peer);
            }
        });
    }
}

}  // namespace qv::engine
