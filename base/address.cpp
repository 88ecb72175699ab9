#include "base/address.h"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>

#include "base/numbers.h"

namespace qv {

std::optional<IpAddress> IpAddress::parse(std::string_view text) {
    if (text.size() >= INET6_ADDRSTRLEN || text.find('\0') != text.npos) return std::nullopt;
    const std::string whole(text);
    std::array<std::uint8_t, 4> v4;
    if (inet_pton(AF_INET, whole.c_str(), v4.data()) == 1) return IpAddress(v4);
    std::array<std::uint8_t, 16> v6;
    if (inet_pton(AF_INET6, whole.c_str(), v6.data()) == 1) return IpAddress(v6);
    return std::nullopt;
}

std::string IpAddress::text() const {
    if (is_v4()) return fmt::format("{}.{}.{}.{}", bytes_[0], bytes_[1], bytes_[2], bytes_[3]);
    if (unmapped().is_v4()) return "::ffff:" + unmapped().text();

    std::array<unsigned, 8> groups;
    for (unsigned i = 0; i < 8; ++i) groups[i] = bytes_[2 * i] * 256u + bytes_[2 * i + 1];
    // The first of the longest runs of two or more zero groups is written as "::".
    unsigned gap = 8, gap_length = 1;
    for (unsigned i = 0, length = 0; i < 8; ++i) {
        length = groups[i] == 0 ? length + 1 : 0;
        if (length > gap_length) gap = i + 1 - length, gap_length = length;
    }
    std::string result;
    for (unsigned i = 0; i < 8; ++i) {
        if (i == gap) {
            result += "::";
            i += gap_length - 1;
        } else {
            if (!result.empty() && !result.ends_with(':')) result += ':';
            result += fmt::format("{:x}", groups[i]);
        }
    }
    return result;
}

bool IpAddress::is_in(const IpAddress& network, unsigned bits) const {
    if (is_v6_ != network.is_v6_) return false;
    for (std::size_t i = 0; i < bytes().size() && bits > 0; ++i) {
        const unsigned here = std::min(bits, 8u);
        if (((bytes_[i] ^ network.bytes_[i]) >> (8 - here)) != 0) return false;
        bits -= here;
    }
    return true;
}

bool IpAddress::is_unspecified() const { return *this == (is_v6_ ? any_v6() : any_v4()); }

bool IpAddress::is_loopback() const {
    return is_v4() ? bytes_[0] == 127 : *this == IpAddress({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1});
}

bool IpAddress::is_private() const {
    if (is_v6()) return (bytes_[0] & 0xfe) == 0xfc;
    return is_in({10, 0, 0, 0}, 8) || is_in({172, 16, 0, 0}, 12) || is_in({192, 168, 0, 0}, 16);
}

bool IpAddress::is_link_local() const {
    return is_v4() ? bytes_[0] == 169 && bytes_[1] == 254 : bytes_[0] == 0xfe && (bytes_[1] & 0xc0) == 0x80;
}

bool IpAddress::is_multicast() const { return is_v4() ? bytes_[0] >> 4 == 0xe : bytes_[0] == 0xff; }

IpAddress IpAddress::as_mapped() const {
    if (is_v6()) return *this;
    return IpAddress({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff, bytes_[0], bytes_[1], bytes_[2], bytes_[3]});
}

IpAddress IpAddress::unmapped() const {
    if (!is_in(IpAddress().as_mapped(), 96)) return *this;
    return {bytes_[12], bytes_[13], bytes_[14], bytes_[15]};
}

bool is_public_address(const IpAddress& address) {
    if (address.is_v4()) {
        constexpr std::pair<IpAddress, unsigned> not_public[] = {
            {{0, 0, 0, 0}, 8},      {{10, 0, 0, 0}, 8},     {{100, 64, 0, 0}, 10},
            {{127, 0, 0, 0}, 8},    {{169, 254, 0, 0}, 16}, {{172, 16, 0, 0}, 12},
            {{192, 168, 0, 0}, 16}, {{198, 18, 0, 0}, 15},  {{224, 0, 0, 0}, 3},
        };
        return std::ranges::none_of(not_public,
                                    [&](const auto& net) { return address.is_in(net.first, net.second); });
    }
    const auto is_in = [&](const std::array<std::uint8_t, 16>& prefix, unsigned bits) {
        return address.is_in(IpAddress(prefix), bits);
    };
    const auto carried_is_public = [&](std::size_t offset) {
        const auto v4 = address.bytes().subspan(offset);
        return is_public_address({v4[0], v4[1], v4[2], v4[3]});
    };
    const bool nat64 = is_in({0x00, 0x64, 0xff, 0x9b}, 96);  // RFC 6052
    if (nat64 || is_in({}, 96) || address.unmapped().is_v4()) return carried_is_public(12);
    if (is_in({0x20, 0x02}, 16)) return carried_is_public(2);  // 6to4, RFC 3056
    return is_in({0x20}, 3) && !is_in({0x20, 0x01}, 32);       // global unicast, without Teredo
}

std::optional<Endpoint> Endpoint::parse(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == text.npos || colon + 1 == text.size() || text[colon + 1] == '+') return std::nullopt;
    const auto port = parse_number<std::uint16_t>(text.substr(colon + 1));
    if (!port) return std::nullopt;

    std::string_view host = text.substr(0, colon);
    const bool bracketed = host.size() > 2 && host.front() == '[' && host.back() == ']';
    if (bracketed) host = host.substr(1, host.size() - 2);
    std::uint32_t scope = 0;
    if (const auto percent = host.find('%'); bracketed && percent != host.npos) {
        const auto number = parse_number<std::uint32_t>(host.substr(percent + 1));
        if (!number || host[percent + 1] == '+') return std::nullopt;
        scope = *number;
        host = host.substr(0, percent);
    }
    const auto address = IpAddress::parse(host);
    if (!address || address->is_v6() != bracketed) return std::nullopt;
    return Endpoint{*address, *port, scope};
}

std::string Endpoint::text() const {
    if (address.is_v4()) return fmt::format("{}:{}", address.text(), port);
    if (scope == 0) return fmt::format("[{}]:{}", address.text(), port);
    return fmt::format("[{}%{}]:{}", address.text(), scope, port);
}

}  // namespace qv

std::size_t std::hash<qv::IpAddress>::operator()(const qv::IpAddress& address) const noexcept {
    const auto bytes = address.bytes();
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::size_t std::hash<qv::Endpoint>::operator()(const qv::Endpoint& endpoint) const noexcept {
    return std::hash<qv::IpAddress>()(endpoint.address) * 31 + endpoint.port;
}
