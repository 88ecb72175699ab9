// A BitTorrent tracker for tests, over HTTP and UDP. It names to each client all the others that have
// announced the same torrent, and remembers what it was told.
//
//     const Tracker tracker;                               // on 127.0.0.1
//     … add a torrent with tracker.http_url() or tracker.udp_url() …
//     EXPECT_EQ(tracker.announces().back().event, "started");
#pragma once

#include <fmt/core.h>

#include <array>
#include <map>
#include <memory>
#include <ranges>
#include <set>
#include <string>
#include <vector>

#include "base/big_endian.h"
#include "base/digest.h"
#include "base/numbers.h"
#include "base/url.h"
#include "engine/primitives/compact_address.h"
#include "net/http_server.h"
#include "net/udp.h"
#include "platform/locked.h"

namespace qv::test {

class Tracker {
public:
    static constexpr std::uint32_t interval_seconds = 1800;

    struct Announce {
        std::string info_hash;  // in hexadecimal
        Endpoint peer;
        std::string event;
        std::uint64_t left = 0;
        net::Clock::time_point time = net::now();
    };

    // `further` members, which sort between "interval" and "peers", go into each answer over HTTP.
    explicit Tracker(const IpAddress& address = IpAddress::loopback_v4(), const std::string& further = "")
        : Tracker(net::TcpListener::bind({address}).value(), net::UdpSocket::bind({address}).value(),
                  further) {}

    std::string http_url() const { return fmt::format("http://{}/announce", http_.local().text()); }
    std::string udp_url() const { return fmt::format("udp://{}/announce", udp_address_.text()); }

    // Names this peer from now on, as if it had announced.
    void add_peer(const std::string& info_hash, const Endpoint& peer) const {
        state_->with([&](State& state) { state.swarms[info_hash].insert(peer); });
    }
    // The next requests get status 500, or no datagram in return. A UDP announce without an answer is three
    // requests.
    void fail_requests(int count) const {
        state_->with([&](State& state) { state.failures = count; });
    }
    // From now on every announce over UDP gets this reason instead of peers.
    void refuse(const std::string& reason) const {
        state_->with([&](State& state) { state.refusal = reason; });
    }
    std::vector<Announce> announces() const { return state_->get().announces; }

private:
    struct State {
        std::map<std::string, std::set<Endpoint>> swarms;
        std::vector<Announce> announces;
        int failures = 0;
        std::string refusal;
    };
    using SharedState = std::shared_ptr<platform::Locked<State>>;

    Tracker(net::TcpListener listener, net::UdpSocket socket, const std::string& further)
        : http_(std::move(listener),
                [state = state_, further](net::IncomingRequest request) {
                    return answer_http(state, std::move(request), further);
                }),
          udp_address_(socket.local()),
          udp_(net::spawn(serve_udp(state_, std::move(socket)))) {}

    static bool takes_failure(const SharedState& shared) {
        return shared->with([](State& state) { return state.failures > 0 && state.failures-- > 0; });
    }

    // Returns the other peers in compact form.
    static Bytes record(const SharedState& shared, const Announce& announce) {
        return shared->with([&](State& state) {
            state.announces.push_back(announce);
            auto& swarm = state.swarms[announce.info_hash];
            swarm.erase(announce.peer);
            Bytes others;
            for (const Endpoint& peer : swarm) append_compact_address(others, peer);
            if (announce.event != "stopped") swarm.insert(announce.peer);
            return others;
        });
    }

    static net::Task<Result<net::HttpAnswer>> answer_http(SharedState state, net::IncomingRequest request,
                                                          std::string further) {
        if (takes_failure(state)) co_return net::HttpAnswer{.status = 500};
        std::map<std::string, std::string> query;
        const std::string text = request.target.substr(request.target.find('?') + 1);
        for (const auto part : std::views::split(text, '&')) {
            const std::string pair(part.begin(), part.end());
            query[pair.substr(0, pair.find('='))] = percent_decode(pair.substr(pair.find('=') + 1));
        }
        const auto port = parse_number<std::uint16_t>(query["port"]);
        const auto left = parse_number<std::uint64_t>(query["left"]);
        if (!port || !left) co_return net::HttpAnswer{.status = 400};
        const Bytes peers =
            record(state, {hex(query["info_hash"]), {request.peer.address, *port}, query["event"], *left});
        co_return net::HttpAnswer{.body = fmt::format("d8:intervali{}e{}5:peers{}:{}e", interval_seconds,
                                                      further, peers.size(), ByteView(peers).text())};
    }

    // BEP 15. Empty for a request that gets no answer.
    static Bytes answer_udp(const SharedState& state, ByteView request, const IpAddress& from) {
        constexpr std::uint64_t protocol_id = 0x41727101980;
        constexpr std::uint64_t connection_id = 0x0123456789abcdef;
        constexpr std::array events{"", "completed", "started", "stopped"};
        if (request.size() < 16 || takes_failure(state)) return {};
        const auto id = read_big_endian<std::uint64_t>(request);
        const auto action = read_big_endian<std::uint32_t>(request.subspan(8));
        Bytes response(request.begin() + 8, request.begin() + 16);
        if (action == 0 && id == protocol_id) {
            append_big_endian<std::uint64_t>(response, connection_id);
            return response;
        }
        if (action != 1 || id != connection_id || request.size() < 98) return {};
        if (const std::string reason = state->get().refusal; !reason.empty()) {
            response[3] = 3;  // the action "error"
            response.insert(response.end(), reason.begin(), reason.end());
            return response;
        }
        const Bytes peers = record(state, {hex(request.subspan(16, 20)),
                                           {from, read_big_endian<std::uint16_t>(request.subspan(96))},
                                           events.at(read_big_endian<std::uint32_t>(request.subspan(80))),
                                           read_big_endian<std::uint64_t>(request.subspan(64))});
        append_big_endian<std::uint32_t>(response, interval_seconds);
        append_big_endian<std::uint64_t>(response, 0);  // leechers and seeders
        response.insert(response.end(), peers.begin(), peers.end());
        return response;
    }

    static net::Task<> serve_udp(SharedState state, net::UdpSocket socket) {
        std::array<std::uint8_t, 1500> buffer;
        while (const auto datagram = co_await socket.receive(buffer)) {
            const Bytes response =
                answer_udp(state, ByteView(buffer).first(datagram->size), datagram->from.address);
            // A response that cannot be sent is a lost datagram.
            if (!response.empty()) static_cast<void>(co_await socket.send(response, datagram->from));
        }
    }

    SharedState state_ = std::make_shared<platform::Locked<State>>();
    net::HttpServer http_;
    Endpoint udp_address_;
    net::AbortOnDrop udp_;
};

}  // namespace qv::test
