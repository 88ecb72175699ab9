#include "src/dlna/upnp/ssdp.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <vector>

#include "base/text.h"
#include "base/text_parsing.h"
#include "net/udp.h"
#include "platform/log.h"
#include "src/cast/discovery/local_networks.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr Endpoint ssdp_group{{239, 255, 255, 250}, 1900};
constexpr int multicast_hops = 2;
constexpr std::chrono::seconds listen_time{3};
constexpr std::chrono::milliseconds multicast_interval{100};
constexpr std::chrono::milliseconds sweep_interval{4};
constexpr std::size_t max_answers = 64;
constexpr std::ptrdiff_t max_answers_per_host = 8;  // so that one host cannot crowd the others out
constexpr std::size_t max_datagram_size = 2048;
// A datagram for an absent host stays in its socket's send buffer until ARP gives up, 3 s later.
constexpr std::size_t addresses_per_socket = 128;

// What one socket sends.
struct Probes {
    std::string request;
    std::vector<Endpoint> targets;
    std::chrono::milliseconds interval{};
    unsigned interface = 0;
};

// HOST names the group in a sweep as well: some devices ignore the request otherwise.
std::string search_request(std::string_view target) {
    return fmt::format("M-SEARCH * HTTP/1.1\r\nHOST: {}\r\nMAN: \"ssdp:discover\"\r\nMX: 2\r\nST: {}\r\n\r\n",
                       ssdp_group.text(), target);
}

// Returns whether the answer is new and within its host's share.
bool admit(std::set<SsdpAnswer>& admitted, const SsdpAnswer& answer) {
    return std::ranges::count(admitted, answer.from, &SsdpAnswer::from) < max_answers_per_host &&
           admitted.insert(answer).second;
}

Task<> send_probes(net::UdpSocket* socket, Probes probes) {
    for (const Endpoint& target : probes.targets) {
        // An address that cannot be reached has no device to offer.
        static_cast<void>(co_await socket->send(probes.request, target, probes.interface));
        co_await net::sleep_for(probes.interval);
    }
}

Task<> receive_answers(net::UdpSocket* socket, net::Sender<SsdpAnswer> answers) {
    std::array<std::uint8_t, max_datagram_size> buffer{};
    std::set<SsdpAnswer> passed_on;  // keeps a flood out of the queue
    while (passed_on.size() < max_answers) {
        const auto datagram = co_await socket->receive(buffer);
        if (!datagram) continue;
        const auto location = ssdp_location({reinterpret_cast<const char*>(buffer.data()), datagram->size});
        if (!location) continue;
        SsdpAnswer answer{datagram->from.address, std::string(*location)};
        if (admit(passed_on, answer)) answers.push(std::move(answer));
    }
}

Result<net::UdpSocket> open_search_socket() {
    QV_TRY(auto socket, net::UdpSocket::bind({IpAddress::any_v4()}));
    QV_TRY(socket.set_multicast_hops(multicast_hops));
    return socket;
}

Task<> probe(Probes probes, net::Sender<SsdpAnswer> answers) {
    auto socket = open_search_socket();
    if (!socket) {
        platform::log_line("[upnp] cannot search: {}", socket.error().message());
        co_return;
    }
    co_await net::join(send_probes(&*socket, std::move(probes)), receive_answers(&*socket, answers));
}

}  // namespace

std::optional<std::string_view> ssdp_location(std::string_view datagram) {
    const std::string_view status = trim(take_line(datagram));
    if (!starts_with_ignoring_ascii_case(status, "HTTP/1.") || !status.contains(" 200")) return std::nullopt;
    for (auto line = trim(take_line(datagram)); !line.empty(); line = trim(take_line(datagram))) {
        const std::size_t colon = line.find(':');
        if (colon != line.npos && equals_ignoring_ascii_case(trim(line.substr(0, colon)), "location")) {
            return trim(line.substr(colon + 1));
        }
    }
    return std::nullopt;
}

SsdpSearch::SsdpSearch(std::string_view target, std::span<const IpAddress> sweep)
    : deadline_(net::time_after(listen_time)) {
    const std::string request = search_request(target);
    std::set<unsigned> interfaces;
    for (const cast::LocalNetwork& network : cast::local_networks()) interfaces.insert(network.interface);
    for (const unsigned interface : interfaces) {
        sockets_.add(
            probe({request, {ssdp_group, ssdp_group}, multicast_interval, interface}, answers_.sender));
    }
    while (!sweep.empty()) {
        Probes probes{.request = request, .interval = sweep_interval};
        for (const IpAddress& address : sweep.first(std::min(sweep.size(), addresses_per_socket))) {
            probes.targets.push_back({address, ssdp_group.port});
        }
        sweep = sweep.subspan(probes.targets.size());
        sockets_.add(probe(std::move(probes), answers_.sender));
    }
}

Task<std::optional<SsdpAnswer>> SsdpSearch::next() {
    while (seen_.size() < max_answers) {
        auto answer = co_await net::with_deadline(deadline_, answers_.receiver.receive());
        if (!answer || !*answer) break;
        if (admit(seen_, **answer)) co_return *std::move(answer);
    }
    co_return std::nullopt;
}

}  // namespace qv::dlna
