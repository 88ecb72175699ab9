// Local service discovery (BEP 14): finds peers on the machine's own networks by multicast.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "engine/dualstack_sockets/multicast.h"
#include "engine/primitives/id160.h"
#include "net/cancel.h"
#include "net/queue.h"
#include "platform/locked.h"

namespace qv::engine {

class LocalDiscovery {
public:
    // Joins the groups, and listens until the token is cancelled.
    static Result<std::shared_ptr<LocalDiscovery>> start(const std::optional<sockets::BindDevice>& device,
                                                         const net::CancelToken& token);
    explicit LocalDiscovery(sockets::MulticastSocket socket);

    // Passes on the peers that announce the torrent, until the task is dropped. With a port it also announces
    // this machine: at once, every five minutes, and in answer to others at most once a minute, so that a
    // newcomer need not wait for the next round.
    static net::Task<> search(std::shared_ptr<LocalDiscovery> self, Id160 info_hash,
                              std::optional<std::uint16_t> announce_port, net::Sender<Endpoint> peers);

private:
    struct Search {
        Id160 info_hash;
        net::Sender<Endpoint> heard;
    };

    static net::Task<> receive_announcements(std::shared_ptr<LocalDiscovery> self);
    net::Task<> announce_periodically(Id160 info_hash, std::uint16_t port);
    net::Task<> answer(Endpoint peer, Id160 info_hash, std::uint16_t port);
    net::Task<> pass_on_peers(Id160 info_hash, std::optional<std::uint16_t> announce_port,
                              net::Sender<Endpoint> peers);

    sockets::MulticastSocket socket_;
    const std::string cookie_;
    platform::Locked<std::list<Search>> searches_;
};

}  // namespace qv::engine
