// Counts the IP packets that leave by a network interface. Without the resets with which the kernel itself
// answers for a connection that it no longer knows, by whichever way it prefers: so it is when an interface
// was made anew.
#pragma once

#include <arpa/inet.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <system_error>

#include "platform/descriptor.h"

namespace qv::test {

class SentPackets {
public:
    explicit SentPackets(const char* interface)
        : socket_(::socket(AF_PACKET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, htons(ETH_P_ALL))) {
        sockaddr_ll place{};
        place.sll_family = AF_PACKET;
        place.sll_protocol = htons(ETH_P_ALL);
        place.sll_ifindex = static_cast<int>(::if_nametoindex(interface));
        if (::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
            throw std::system_error(errno, std::generic_category(), interface);
    }

    // Since the last call.
    int count() {
        int count = 0;
        std::array<std::uint8_t, 128> packet{};
        sockaddr_ll place{};
        socklen_t size = sizeof place;
        while (::recvfrom(socket_.get(), packet.data(), packet.size(), 0, reinterpret_cast<sockaddr*>(&place),
                          &size) > 0) {
            const bool is_ip = place.sll_protocol != htons(ETH_P_ARP);
            if (place.sll_pkttype == PACKET_OUTGOING && is_ip && !is_reset(packet)) ++count;
        }
        return count;
    }

private:
    static bool is_reset(const std::array<std::uint8_t, 128>& packet) {
        constexpr std::uint8_t reset_flag = 4;
        const std::size_t header_size = std::size_t{4} * (packet[0] & 15U);
        return packet[9] == IPPROTO_TCP && (packet.at(header_size + 13) & reset_flag) != 0;
    }

    const platform::Descriptor socket_;
};

}  // namespace qv::test
